import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import type { ChatQuestion } from './chat-engine.ts';

/** Only the user may read the conversations. */
const OWNER_ONLY = 0o600;

/** An answer that the cloud has not stored yet, with its question. */
export interface UnstoredAnswer {
  question: ChatQuestion;
  /** The user who has asked. */
  phone: string | null;
}

interface KeptAnswers {
  phone: string;
  questions: ChatQuestion[];
}

interface FileContent extends KeptAnswers {
  /** The answers of further users. Earlier versions have written none, and read only those of the first user. */
  others?: KeptAnswers[];
}

/** Keeps the answers that the cloud has not stored yet for the next start of the program. */
export class AnswerFile {
  private readonly document: JsonDocument<FileContent>;

  constructor(
    userDataFolder: string,
    private readonly log: Logger,
  ) {
    this.document = new JsonDocument(join(userDataFolder, 'unstored-answers.json'), {
      accept: contentOrNull,
      log,
      mode: OWNER_ONLY,
    });
  }

  read(): UnstoredAnswer[] {
    const content = this.document.read();
    if (!content) return [];
    return [content, ...(content.others ?? [])].flatMap(({ phone, questions }) =>
      questions.map((question) => ({ question, phone })),
    );
  }

  /** Without an answer there is no file. */
  write(answers: UnstoredAnswer[]): void {
    const byUser = new Map<string, ChatQuestion[]>();
    for (const { question, phone } of answers) {
      if (phone !== null) byUser.set(phone, [...(byUser.get(phone) ?? []), question]);
    }
    const [first, ...others] = [...byUser].map(([phone, questions]) => ({ phone, questions }));
    try {
      if (first) this.document.write({ ...first, ...(others.length > 0 && { others }) });
      else rmSync(this.document.path, { force: true });
    } catch (error) {
      this.log.warn('[对话] 未能保存尚未同步的回答:', messageOf(error));
    }
  }
}

function contentOrNull(value: unknown): FileContent | null {
  const first = answersOrNull(value);
  const { others } = fieldsOf(value);
  if (!first || !Array.isArray(others)) return first;
  return { ...first, others: others.flatMap((each) => answersOrNull(each) ?? []) };
}

function answersOrNull(value: unknown): KeptAnswers | null {
  if (!isRecord(value) || typeof value.phone !== 'string' || !Array.isArray(value.questions)) return null;
  // Written by this program as questions. The id is what tells them apart.
  const questions = value.questions.filter((each): each is ChatQuestion => isRecord(each) && Number(each.itemId) > 0);
  return { phone: value.phone, questions };
}
