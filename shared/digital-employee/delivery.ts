/** "AUTO" lets the agent decide between research and code. */
export type DeliveryMode = 'AUTO' | 'RESEARCH' | 'CODE';

export type DeliverySection = 'problem' | 'rootCause' | 'solution' | 'testResult';

export type DeliveryStatus = 'COMPLETED' | 'BLOCKED' | 'INCOMPLETE' | 'REVIEW_REQUIRED' | 'VERIFYING';

/** A file that the agent presented as a result. */
export interface DeliveryArtifact {
  /** Relative to the run's folder, with forward slashes. A path outside is not changed. */
  path: string;
  kind: 'document' | 'image' | 'data' | 'media' | 'website' | 'code' | 'other';
  role: 'delivery-report' | 'test-report' | 'log' | 'package' | 'evidence' | 'other';
  primary: boolean;
  source: 'present-files';
  presentationId?: string;
  presentationIndex: number;
  size: number;
  available: boolean;
}

export interface DeliveryReference {
  kind: 'commit' | 'mr' | 'branch' | 'session';
  value: string;
}

/** The delivery of one run. */
export interface DeliveryRecord {
  version: 1;
  template: string;
  templateLabel: string;
  taskType: string;
  mode: DeliveryMode;
  status: DeliveryStatus;
  summary: string | null;
  sections: Partial<Record<DeliverySection, string>>;
  artifacts: DeliveryArtifact[];
  references: DeliveryReference[];
  acceptance: {
    status: 'blocked' | 'manual_review' | 'passed';
    requiredSections: DeliverySection[];
    missingSections: DeliverySection[];
    checks: string[];
  };
  createdAt: string;
  updatedAt: string;
}

export interface RegressionResult {
  status: 'passed' | 'failed';
  output: string;
  exitCode: number | null;
  /** The commit of the target branch that a local run tested. */
  verifiedCommit?: string;
}
