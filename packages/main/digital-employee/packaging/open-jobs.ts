import { resolve } from 'node:path';
import type { McpJobBinding } from '@velmor/shared/digital-employee/project-config';
import { isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import { sha256 } from '../../tools/hub/digest.ts';

/** A job that an MCP server may still be working on. */
export interface OpenJob {
  /** The key by which the server recognises the job. */
  key: string;
  /** The server's own id, once it has given one. */
  id?: string;
  startedAt: string;
  /** Digest of the server and the tool that started it, whose address or arguments may contain a token. */
  startedBy: string;
}

/** By the workspace's folder, then by the scheme's id. */
type JobsByFolder = Record<string, Record<string, OpenJob>>;

const OWNER_ONLY = 0o600;

/** The jobs whose end nobody knows, in a file: a restart of the program must not start a release a second time. */
export class OpenJobs {
  private readonly document: JsonDocument<JobsByFolder>;
  private loaded: JobsByFolder | undefined;

  constructor(
    file: string,
    private readonly log: Logger,
  ) {
    this.document = new JsonDocument(file, { accept: jobsOrNull, log, mode: OWNER_ONLY });
  }

  /** The scheme's job, unless the scheme now names another server or tool. */
  get(root: string, schemeId: string, binding: McpJobBinding): OpenJob | undefined {
    const job = this.jobs()[resolve(root)]?.[schemeId];
    return job?.startedBy === digestOf(binding) ? job : undefined;
  }

  add(root: string, schemeId: string, binding: McpJobBinding, key: string): OpenJob {
    const job = { key, startedAt: new Date().toISOString(), startedBy: digestOf(binding) };
    this.set(root, schemeId, job);
    return job;
  }

  /** Without a job, the scheme's job has ended. */
  set(root: string, schemeId: string, job: OpenJob | undefined): void {
    const folder = resolve(root);
    const { [schemeId]: _, ...others } = this.jobs()[folder] ?? {};
    const { [folder]: __, ...otherFolders } = this.jobs();
    const ofFolder = job ? { ...others, [schemeId]: job } : others;
    this.loaded = Object.keys(ofFolder).length > 0 ? { ...otherFolders, [folder]: ofFolder } : otherFolders;
    try {
      this.document.write(this.loaded);
    } catch (error) {
      // The job goes on, and this process still knows it.
      this.log.warn('[DigitalEmployee] cannot store the open release jobs:', error);
    }
  }

  private jobs(): JobsByFolder {
    this.loaded ??= this.document.read() ?? {};
    return this.loaded;
  }
}

function digestOf({ connection, name, runTool }: McpJobBinding): string {
  const server = connection.type === 'remote' ? connection.url : connection.command;
  return sha256(JSON.stringify([server, name, runTool]));
}

function jobsOrNull(value: unknown): JobsByFolder | null {
  if (!isRecord(value)) return null;
  const isJob = (job: unknown) =>
    isRecord(job) && [job.key, job.startedBy, job.startedAt].every((field) => typeof field === 'string');
  const areJobs = (jobs: unknown) => isRecord(jobs) && Object.values(jobs).every(isJob);
  return Object.values(value).every(areJobs) ? (value as JobsByFolder) : null;
}
