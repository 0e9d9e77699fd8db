/*
 * Builds two SVG chips on a test host that reports 12,000,000 bytes for one and 12,000 for the
 * other, and checks which becomes a thumbnail.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { expect, test, vi } from 'vitest';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { AttachmentChips } from './chips.ts';

test('only an attached SVG that is quickly drawn has a thumbnail', async () => {
  installTestHost({
    'fileOps:info': (params) => success({ size: fieldsOf(params).filePath === '/plan.svg' ? 12_000_000 : 12_000 }),
  });
  const [plan, logo] = ['plan.svg', 'logo.svg'].map((name) =>
    AttachmentChips({ name, url: `appfile:///${name}`, mime: 'image/svg+xml', filePath: `/${name}` }),
  );
  // The size is looked up asynchronously, so both chips begin as labelled pills.
  await vi.waitFor(() => expect(logo?.querySelector('img')?.src).toBe('appfile:///logo.svg'));
  expect(plan?.querySelector('img')).toBeNull();
  expect(plan?.textContent).toBe('plan.svg');
});
