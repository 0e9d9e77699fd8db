import { join } from 'node:path';
import { DocumentFolder } from '../store/document-folder.ts';

export interface MergeRequest {
  /** Counted through all projects, so that it names the request alone. */
  number: number;
  /** Its path, such as "group/project". */
  project: string;
  source: string;
  target: string;
  title: string;
  description: string;
  state: 'open' | 'merged' | 'closed';
  /** The last commit of the source branch, if a test has named it. */
  commit?: string | null;
  conflict: boolean;
  pipeline: 'success' | 'failed' | 'running' | null;
  updatedAt: number;
}

export type Proposal = Pick<MergeRequest, 'project' | 'source' | 'target' | 'title' | 'description'>;
type Filter = Partial<Pick<MergeRequest, 'source' | 'target' | 'state'>>;

/**
 * The merge requests of all three code-hosting services. They contain branch names and no commits of their own, because
 * there is no repository here.
 */
export class MergeRequests {
  private readonly requests: DocumentFolder<MergeRequest>;

  constructor(data: string) {
    this.requests = new DocumentFolder(join(data, 'merge-requests'));
  }

  /** The last changed first. */
  find(project: string, { source, target, state }: Filter): MergeRequest[] {
    const fits = (wanted: string | undefined, value: string) => wanted === undefined || wanted === value;
    return [...this.requests.all()]
      .filter((each) => each.project === project)
      .filter((each) => fits(source, each.source) && fits(target, each.target) && fits(state, each.state))
      .sort((a, b) => b.updatedAt - a.updatedAt || b.number - a.number);
  }

  get(number: string): MergeRequest | undefined {
    return this.requests.get(number);
  }

  /** Gives nothing while another request between these branches is open, as the real services do. */
  open(proposal: Proposal): MergeRequest | undefined {
    if (this.find(proposal.project, { ...proposal, state: 'open' }).length > 0) return undefined;
    const number = [...this.requests.all()].reduce((highest, each) => Math.max(highest, each.number), 0) + 1;
    return this.save({ ...proposal, number, state: 'open', conflict: false, pipeline: null });
  }

  save(request: Omit<MergeRequest, 'updatedAt'>): MergeRequest {
    return this.requests.save(String(request.number), { ...request, updatedAt: Date.now() });
  }
}
