import { extname } from 'node:path';

/** Programs, installers, scripts and links that a system runs when it opens them. */
const EXTENSIONS = new Set(
  [
    'exe com scr pif cpl msi msix msp appx bat cmd ps1 psm1 vbs vbe js jse wsf wsh hta reg lnk url scf inf chm gadget',
    'app command tool action workflow scpt applescript terminal pkg mpkg dmg webloc inetloc fileloc',
    'sh bash zsh csh ksh fish run bin out appimage desktop deb rpm snap flatpak flatpakref',
    'jar jnlp py pyw pyz pl rb php lua apk',
  ].flatMap((group) => group.split(' ').map((extension) => `.${extension}`)),
);

export function isExecutableFile(path: string): boolean {
  return EXTENSIONS.has(extname(path).toLowerCase());
}
