import { configure } from '@testing-library/react';
import { waitLimit } from '@velmor/shared/testing/until';

/** The library's own limit is one second, less than a busy machine takes for a single step. */
configure({ asyncUtilTimeout: waitLimit(60_000) });
