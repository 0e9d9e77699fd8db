/*
 * Runs `gh pr list` and `gh pr create` in the worktree and turns their output into a
 * `MergeRequestInfo`. A search reads JSON, while a creation gets only an address and builds the
 * rest from the proposal. Failures differ too: a search reports one general error for every cause,
 * whereas a creation separates lasting refusals from errors that may pass.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { firstText } from '../../core/base/json-texts.ts';
import { hideCredentials } from '../project/hide-credentials.ts';
import { runProgram } from '../project/run-program.ts';
import {
  type BranchQuery,
  type CodeHosting,
  creationRefusal,
  isWebAddress,
  type RequestProposal,
} from './code-hosting.ts';
import type { MergeRequestInfo } from './merge-request-provider.ts';

/**
 * `pullRequestInfo` reads exactly these fields, so one that is added there must be requested here
 * as well.
 */
const LISTED_FIELDS = 'number,url,state,headRefOid,baseRefName,mergeStateStatus,statusCheckRollup';
const FAILED = ['FAILURE', 'ERROR', 'CANCELLED', 'TIMED_OUT'];
/** `gh` ends with the same exit code whether GitHub has refused the request or could not be reached. */
const REFUSAL = /\bHTTP (?:400|403|404|422)\b|\bGraphQL: /;
/**
 * Overrides `REFUSAL`: a text such as "HTTP 403: API rate limit exceeded" matches both patterns
 * and stays an ordinary error.
 */
const PASSING_REFUSAL = /rate limit|too quickly|something went wrong|time(?:d )?out/i;
const FINISHED = ['SUCCESS', 'NEUTRAL', 'SKIPPED', ...FAILED];

/** Pull requests of GitHub, through its command-line program `gh`, which has a login of its own. */
export class GithubHosting implements CodeHosting {
  constructor(
    private readonly host: string,
    private readonly worktree: string,
  ) {}

  async find({ project, branch, target, ended }: BranchQuery): Promise<MergeRequestInfo | null> {
    // "recent" and "all" give the same search here. `gh` lists the newest request first, so the
    // limit of 1 picks the latest one of a reused branch.
    const options = {
      repo: project,
      head: branch,
      state: ended === 'none' ? 'open' : 'all',
      json: LISTED_FIELDS,
      limit: '1',
    };
    // The parsing and the conversion belong inside the `try`, so that an unreadable answer ends in
    // the same error as a failed command, never in null.
    try {
      const output = await this.gh('list', target === null ? options : { ...options, base: target });
      const pulls: unknown = JSON.parse(output);
      if (!Array.isArray(pulls)) throw new Error('The answer is no list.');
      return pulls.length > 0 ? pullRequestInfo(pulls[0]) : null;
    } catch {
      // Most causes pass, and the item is tried again. Only a missing program or login needs the user.
      throw new Error('查询 GitHub PR 失败，保留任务等待恢复。请确认已安装命令行程序 gh，并已运行 gh auth login 登录');
    }
  }

  async create({ project, branch, target, title, description }: RequestProposal): Promise<MergeRequestInfo> {
    const options = { repo: project, head: branch, base: target, title, body: description };
    const output = await this.gh('create', options).catch((error) => {
      const reason = messageOf(error);
      throw REFUSAL.test(reason) && !PASSING_REFUSAL.test(reason) ? creationRefusal(reason) : error;
    });
    // The address is looked for among all words of the output, so other text around it does not
    // matter.
    const url = output.split(/\s+/).find(isWebAddress);
    if (!url) throw new Error(`gh pr create 未返回 URL: ${hideCredentials(output).trim()}`);
    // The last part of the path that is not empty: "/acme/app/pull/42" gives "42", with or without
    // a slash at the end. This equals the id that `pullRequestInfo` makes from the number.
    const id = new URL(url).pathname.split('/').findLast(Boolean) ?? url;
    return { id, url, status: 'open', pipelineStatus: null, reviewStatus: null, targetBranch: target };
  }

  private gh(command: string, options: Record<string, string>): Promise<string> {
    // Each option becomes two arguments, so `limit: '1'` gives "--limit" and "1". A title with
    // spaces stays one argument.
    const args = Object.entries(options).flatMap(([name, value]) => [`--${name}`, value]);
    // "--repo" names the project alone, which `gh` would look for on its default host.
    return runProgram('gh', ['pr', command, ...args], { cwd: this.worktree, env: { GH_HOST: this.host } });
  }
}

function pullRequestInfo(pull: unknown): MergeRequestInfo {
  const { number, url, state, headRefOid, baseRefName, mergeStateStatus, statusCheckRollup } = fieldsOf(pull);
  if (!isWebAddress(url)) throw new Error('The pull request has no address.');
  // "DIRTY" is GitHub's word for a branch that cannot be merged without resolving conflicts.
  const conflict = firstText(mergeStateStatus).toUpperCase() === 'DIRTY';
  return {
    id: typeof number === 'number' ? String(number) : url,
    url,
    status: state === 'MERGED' ? 'merged' : state === 'CLOSED' ? 'closed' : conflict ? 'conflict' : 'open',
    pipelineStatus: pipelineStatus(Array.isArray(statusCheckRollup) ? statusCheckRollup : []),
    reviewStatus: conflict ? 'conflict' : null,
    headCommit: firstText(headRefOid) || undefined,
    targetBranch: firstText(baseRefName) || undefined,
  };
}

/**
 * The order matters: one failure outweighs checks that still run, and these outweigh successes.
 * SUCCESS with PENDING gives "running", SUCCESS with SKIPPED gives "passed". Without any success,
 * as with no checks or only skipped ones, the result is null.
 */
function pipelineStatus(checks: unknown[]): string | null {
  // Check runs carry a `conclusion`, older commit statuses a `state`.
  const results = checks.map((check) => firstText(fieldsOf(check).conclusion, fieldsOf(check).state));
  if (results.some((result) => FAILED.includes(result))) return 'failed';
  if (results.some((result) => !FINISHED.includes(result))) return 'running';
  return results.includes('SUCCESS') ? 'passed' : null;
}
