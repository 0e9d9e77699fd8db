import { useEffect, useState } from 'react';
import { toAppFileUrl } from '../model/file-addresses.ts';
import { isLargeSvg, isSvg } from '../model/large-svg.ts';

/** The address of a picture's thumbnail: undefined until it is known, and null when the picture is too large for one. */
export function useThumbnail(url: string, mime: string | undefined): string | null | undefined {
  const [checked, setChecked] = useState<{ url: string; isLarge: boolean }>();
  const needsCheck = isSvg(url, mime);
  useEffect(() => {
    let isShown = true;
    if (needsCheck) void isLargeSvg(url, mime).then((isLarge) => isShown && setChecked({ url, isLarge }));
    return () => {
      isShown = false;
    };
  }, [needsCheck, url, mime]);
  if (!needsCheck) return toAppFileUrl(url);
  if (checked?.url !== url) return undefined;
  return checked.isLarge ? null : toAppFileUrl(url);
}
