export type FailureReason =
  'unsupported' | 'empty' | 'blank' | 'damaged' | 'tooLarge' | 'unreadable' | 'protected' | 'no3d';

/** A known reason why a file cannot be shown. Any other error of a reader counts as "damaged". */
export class PreviewFailure extends Error {
  constructor(
    readonly reason: FailureReason,
    options?: ErrorOptions,
  ) {
    super(reason, options);
  }
}
