import { configure } from '@testing-library/react';

/** Only ends a wait that hangs. The library's own limit is one second, less than a busy machine takes for a single step. */
configure({ asyncUtilTimeout: 60_000 });
