// Runs a regression of a project twice, and prints both results with the number of warnings.
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { runLocalRegression } from '../regression-run.ts';

const [, , workspacePathSnapshot = '', command = ''] = process.argv;
const item = { id: 'item', workspacePathSnapshot, targetBranch: 'main' } as WorkItem;
let warnings = 0;
const run = () => runLocalRegression(item, { command, cwd: '.' }, { warn: () => void warnings++ });
console.log(JSON.stringify([await run(), await run(), warnings]));
