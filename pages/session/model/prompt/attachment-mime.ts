const OFFICE_PREFIXES = ['application/vnd.openxmlformats-officedocument', 'application/vnd.ms-', 'application/msword'];

/** Systems report these for files that the agent should read as text, or when they know no better. */
const UNRELIABLE_TYPES = new Set([
  'application/octet-stream',
  'application/json',
  'application/xml',
  'application/javascript',
  'application/csv',
]);

/** Every other extension, source code and office documents among them, counts as plain text. */
const MIME_BY_EXTENSION = new Map(
  Object.entries({
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    avif: 'image/avif',
    bmp: 'image/bmp',
    svg: 'image/svg+xml',
    pdf: 'application/pdf',
    xml: 'text/xml',
    xsd: 'text/xml',
    wsdl: 'text/xml',
    csv: 'text/csv',
    css: 'text/css',
    html: 'text/html',
    htm: 'text/html',
    zip: 'application/zip',
    rar: 'application/vnd.rar',
    '7z': 'application/x-7z-compressed',
    tar: 'application/x-tar',
    gz: 'application/gzip',
    tgz: 'application/gzip',
    bz2: 'application/x-bzip2',
    xz: 'application/x-xz',
  }),
);

/** Office documents and archives: the agent opens them with its tools. */
const PACKED_EXTENSIONS = new Set('docx doc pptx ppt xlsx xls odt ods odp rtf zip rar 7z tar gz tgz bz2 xz'.split(' '));

export function guessAttachmentMime(file: string | { name: string; type?: string }): string {
  const { name, type } = typeof file === 'string' ? { name: file, type: '' } : file;
  if (type && !UNRELIABLE_TYPES.has(type) && !type.startsWith('application/x-') && !isOfficeType(type)) return type;
  return MIME_BY_EXTENSION.get(extensionOf(name)) ?? 'text/plain';
}

/** Whether the content of an attached local file goes to the model, besides its path. */
export function isInlinePreviewable(mime: string, filename: string): boolean {
  return /^(?:image\/|application\/pdf|text\/)/.test(mime) && !PACKED_EXTENSIONS.has(extensionOf(filename));
}

function isOfficeType(mime: string): boolean {
  return OFFICE_PREFIXES.some((prefix) => mime.startsWith(prefix));
}

function extensionOf(name: string): string {
  const dot = name.lastIndexOf('.');
  return dot < 0 ? '' : name.slice(dot + 1).toLowerCase();
}
