import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { McpConnection } from '@velmor/shared/digital-employee/project-config';
import { testFolder } from '../../core/testing/test-folder.ts';

const SERVER = fileURLToPath(new URL('./answering-mcp-server.mjs', import.meta.url));

interface ToolCall {
  tool: string;
  input: Record<string, unknown>;
  folder: string;
}

/** A real MCP server of a project, whose tools give the answers that the test names. */
export class AnsweringMcpServer {
  readonly connection: McpConnection;
  private readonly answersFile: string;
  private readonly callsFile: string;

  constructor(answers: Record<string, unknown[]>) {
    const folder = testFolder();
    this.answersFile = join(folder, 'answers.json');
    this.callsFile = join(folder, 'calls.jsonl');
    this.connection = { type: 'local', command: [process.execPath, SERVER, this.answersFile, this.callsFile] };
    this.answer(answers);
  }

  /** Clears the recorded calls. Each tool returns its answers one after another, and then repeats the last one. */
  answer(answers: Record<string, unknown[]>): void {
    // The server may read it at this moment.
    writeFileSync(`${this.answersFile}.new`, JSON.stringify(answers));
    renameSync(`${this.answersFile}.new`, this.answersFile);
    writeFileSync(this.callsFile, '');
  }

  calls(): ToolCall[] {
    const lines = readFileSync(this.callsFile, 'utf8').split('\n').filter(Boolean);
    return lines.map((line) => JSON.parse(line));
  }
}
