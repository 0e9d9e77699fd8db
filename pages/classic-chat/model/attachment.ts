/** An attachment of the next question. */
export interface ChatAttachment {
  /** Unique in the list. */
  filePath: string;
  /** Without the dot. */
  fileExtension: string;
  /** 0 uploading, 1 uploaded. */
  status: number;
  /** Empty until it is uploaded. */
  fileKey: string;
  fileSize: number;
  originalName: string;
  /** The file was made of a copied image, and is deleted with the program's end. The uploaded one stays. */
  isTemporary?: boolean;
}

/** The cloud's record of an uploaded file. */
export interface CloudFileMeta {
  fileKey: string;
  originalName: string;
  fileExtension: string;
  fileSize: number;
}

const KB = 1024;
const MB = 1024 * KB;

export function formatChatFileSize(bytes: number): string {
  if (bytes >= MB) return `${(bytes / MB).toFixed(1)}MB`;
  return bytes >= KB ? `${(bytes / KB).toFixed(1)}KB` : `${bytes}B`;
}

/** What a card says about a file's type: "PDF", "JPG" and so on. */
export function fileTypeLabel({ filePath, originalName, fileExtension }: Partial<ChatAttachment>): string {
  const known = { pdf: 'PDF', jpg: 'JPG', jpeg: 'JPG', png: 'PNG' }[fileExtension ?? ''];
  if (known) return known;
  const extension = /\.([^./\\]+)$/.exec(filePath || originalName || '')?.[1];
  return extension?.toUpperCase() ?? 'TXT';
}
