/*
 * Loads a hub skill's detail first and then the first page of its versions, and offers a function
 * for further pages. Both kinds of load pass through track, so one loading flag and one error
 * message cover them.
 */
import type { HubSkillVersion, HubSource } from '@velmor/shared/hub';
import { useCallback, useEffect, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import { requestSkillDetail, requestSkillVersions } from '../model/skills/skill-client.ts';
import { nextFilledPage } from '../model/skills/skill-paging.ts';
import { type MarketSkill, marketSkillOf } from '../model/skills/skill-records.ts';

const VERSIONS_PER_PAGE = 20;

/** A hub skill's detail and its published versions. Its view is mounted anew for each skill. */
export function useHubSkillDetail(listed: MarketSkill, source: HubSource['source']) {
  const { key } = listed;
  // Starts as the entry from the list, so there is something to show before the detail arrives.
  const [skill, setSkill] = useState(listed);
  const [versions, setVersions] = useState<HubSkillVersion[]>([]);
  // Undefined when there are no more versions, and then loadMore is undefined too.
  const [cursor, setCursor] = useState<string>();
  const [{ loading, error }, setStatus] = useState({ loading: true, error: '' });

  // Takes a promise that is already running and mirrors it in the status. Failures end here as a
  // message.
  const track = useCallback((load: Promise<void>) => {
    setStatus({ loading: true, error: '' });
    load.then(
      () => setStatus({ loading: false, error: '' }),
      (failure) => setStatus({ loading: false, error: messageOf(failure) }),
    );
  }, []);

  const loadVersions = useCallback(
    async (from?: string) => {
      const request = (at?: string) => requestSkillVersions(key, { limit: VERSIONS_PER_PAGE, cursor: at, source });
      const { items, nextCursor } = await nextFilledPage(request, from);
      // A load with a cursor appends to the versions; one without replaces them.
      setVersions((before) => (from ? [...before, ...items] : items));
      setCursor(nextCursor);
    },
    [key, source],
  );

  useEffect(() => {
    const load = async () => {
      const { code, msg, data } = await requestSkillDetail(key, { source });
      // With code 5 and msg "gone" the error reads "gone". With code 0 but no data the general
      // text is used, whatever msg holds.
      if (code !== 0 || !data) throw new Error((code !== 0 && msg) || i18n.t('halden.skills.loadFailed'));
      // Set before the versions are asked for, so the detail stays when only they fail.
      setSkill(marketSkillOf(data));
      await loadVersions();
    };
    track(load());
  }, [key, source, track, loadVersions]);

  return { skill, versions, loading, error, loadMore: cursor ? () => track(loadVersions(cursor)) : undefined };
}
