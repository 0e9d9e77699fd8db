export type ArtifactKind = 'board' | 'website' | 'image' | 'document' | 'data' | 'media' | 'code' | 'other';

export type ArtifactSource = 'present-files' | 'user-created' | 'file-change-fallback';

/** A file that a session produced or showed to the user. */
export interface SessionArtifact {
  /** Relative to the workspace root for a file inside it, else absolute. */
  path: string;
  kind: ArtifactKind;
  /** The file was handed to the user as a result. */
  delivery: boolean;
  /** The first file of its presentation. */
  primary: boolean;
  messageID?: string;
  partID?: string;
  turnID?: string;
  presentationID?: string;
  presentationIndex?: number;
  source: ArtifactSource;
  mime: string;
  /** The size in bytes; 0 if it is unknown. */
  size: number;
  content: string;
  truncated: boolean;
  contentAvailable: boolean;
  additions: number;
  deletions: number;
  /** The number of the turn that it belongs to; a higher number is newer. */
  roundNumber: number;
  createdAt: number;
  updatedAt: number;
}

/** An artifact before the store has given it its times. */
export type DerivedArtifact = Omit<SessionArtifact, 'createdAt' | 'updatedAt'>;

/** Orders by position within a presentation; an artifact without one comes last. */
export function comparePresentationIndex(a: DerivedArtifact, b: DerivedArtifact): number {
  return (a.presentationIndex ?? Number.MAX_SAFE_INTEGER) - (b.presentationIndex ?? Number.MAX_SAFE_INTEGER);
}
