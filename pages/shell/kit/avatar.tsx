import { useState } from 'react';

/** A person's picture; without one that loads, the first character of their name. The name itself stands beside it. */
export function Avatar({ name, picture }: { name: string; picture: string }) {
  const [broken, setBroken] = useState('');
  if (picture !== '' && picture !== broken) {
    return (
      <img
        alt=""
        src={picture}
        className="size-8 shrink-0 rounded-full object-cover"
        onError={() => setBroken(picture)}
      />
    );
  }
  const [initial = ''] = name.trim();
  return (
    <span
      aria-hidden="true"
      className="grid size-8 shrink-0 place-items-center rounded-full bg-linear-to-b from-person-1 to-person-2 font-semibold text-row text-white uppercase"
    >
      {initial}
    </span>
  );
}
