import { writeSync } from 'node:fs';
import { fieldsOf } from '@velmor/shared/is-record';
import { BoardServiceError } from '../../../packages/main/browser/boards/board-errors.ts';
import { BoardService } from '../../../packages/main/browser/boards/board-service.ts';

// Adds texts to a board, each as one change, and prints the id of each accepted one. Stops after the given number of
// texts, or at a failure that is not retryable, and then prints "failed" and its code.

const [path = '', name, count, textLength] = process.argv.slice(2);
const boards = new BoardService();

for (let accepted = 0; accepted < Number(count); ) {
  const id = `${name}-${accepted}`;
  const operations = [{ type: 'add_text', id, text: 'x'.repeat(Number(textLength)) }];
  try {
    await boards.apply({ path, operationId: id, baseRevision: (await boards.read(path)).revision, operations });
    writeSync(1, `${id}\n`);
    accepted += 1;
  } catch (error) {
    if (error instanceof BoardServiceError && error.payload.retryable) continue;
    writeSync(1, `failed ${fieldsOf(error).code ?? error}\n`);
    break;
  }
}
