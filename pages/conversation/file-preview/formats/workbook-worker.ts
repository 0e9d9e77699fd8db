/*
 * Answers each message, whose data are the arguments of `readSheets`, with the sheets or with a
 * reason, which is "damaged" for any error but a `PreviewFailure`.
 */
import { type FailureReason, PreviewFailure } from './preview-failure.ts';
import { readSheets, type Sheet } from './workbook.ts';

export type WorkbookReply = { sheets: Sheet[] } | { reason: FailureReason; cause: string };

addEventListener('message', async ({ data }: MessageEvent<Parameters<typeof readSheets>>) => {
  const reply: WorkbookReply = await readSheets(...data).then(
    (sheets) => ({ sheets }),
    (error) => ({ reason: error instanceof PreviewFailure ? error.reason : 'damaged', cause: String(error) }),
  );
  postMessage(reply);
});
