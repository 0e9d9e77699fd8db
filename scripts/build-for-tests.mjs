// The test runner calls this when a chosen test starts the built program.
export { build as setup } from './set-up.mjs';
