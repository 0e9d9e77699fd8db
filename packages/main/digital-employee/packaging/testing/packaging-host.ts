// A host that runs one packaging command and quits while the command is still at work.
import { join } from 'node:path';
import { hostLogger as log } from '../../../core/base/host-logger.ts';
import { OpenJobs } from '../open-jobs.ts';
import { PackageRuns } from '../package-run.ts';

const [, , root = ''] = process.argv;
const pages = { broadcastToWindows: () => {} };
const openJobs = new OpenJobs(join(root, 'release-jobs.json'), log);
new PackageRuns({ pages, openJobs, log }).startPackageRun('ws', root, 'build');
process.stdin.on('data', () => process.exit(0));
