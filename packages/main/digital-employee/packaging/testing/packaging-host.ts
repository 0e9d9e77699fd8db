// A host that runs one packaging command and quits while the command is still at work.
import { hostLogger as log } from '../../../core/base/host-logger.ts';
import { PackageRuns } from '../package-run.ts';

const [, , root = ''] = process.argv;
const pages = { broadcastToWindows: () => {} };
new PackageRuns({ pages, log }).startPackageRun('ws', root, 'build');
process.stdin.on('data', () => process.exit(0));
