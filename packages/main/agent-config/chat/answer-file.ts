import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import type { ChatQuestion } from './chat-engine.ts';

/** Only the user may read the conversations. */
const OWNER_ONLY = 0o600;

interface KeptAnswers {
  /** The user who has asked. */
  phone: string | null;
  questions: ChatQuestion[];
}

/** Keeps the answers that the cloud has not stored yet for the next start of the program. */
export class AnswerFile {
  private readonly document: JsonDocument<KeptAnswers>;

  constructor(
    userDataFolder: string,
    private readonly log: Logger,
  ) {
    this.document = new JsonDocument(join(userDataFolder, 'unstored-answers.json'), {
      accept: answersOrNull,
      log,
      mode: OWNER_ONLY,
    });
  }

  read(): KeptAnswers {
    return this.document.read() ?? { phone: null, questions: [] };
  }

  /** Without a question there is no file. */
  write(answers: KeptAnswers): void {
    try {
      if (answers.questions.length > 0) this.document.write(answers);
      else rmSync(this.document.path, { force: true });
    } catch (error) {
      this.log.warn('[对话] 未能保存尚未同步的回答:', messageOf(error));
    }
  }
}

function answersOrNull(value: unknown): KeptAnswers | null {
  if (!isRecord(value) || typeof value.phone !== 'string' || !Array.isArray(value.questions)) return null;
  // Written by this program as questions. The id is what tells them apart.
  const questions = value.questions.filter((each): each is ChatQuestion => isRecord(each) && Number(each.itemId) > 0);
  return { phone: value.phone, questions };
}
