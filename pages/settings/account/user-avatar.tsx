import { useState } from 'react';
import defaultAvatar from '../../shell/state/default-avatar.svg';

/** The user's picture, or the default one when there is none that loads. */
export function UserAvatar({ picture, size }: { picture: string; size: number }) {
  const [broken, setBroken] = useState('');
  return (
    <img
      alt=""
      src={picture && picture !== broken ? picture : defaultAvatar}
      style={{ width: size, height: size }}
      className="shrink-0 rounded-full object-cover"
      onError={() => setBroken(picture)}
    />
  );
}
