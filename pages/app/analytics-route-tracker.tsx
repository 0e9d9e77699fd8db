/*
 * Renders nothing and works through three effects, which React runs in the order written: load the
 * tracker, identify the user, record the page view.
 */
import { useEffect, useRef } from 'react';
import { useLocation } from 'react-router';
import { isUntrackedRoute } from '../shell/host/analytics/analytics-filters.ts';
import { identifyUser, loadTracker, trackEvent, trackPageView } from '../shell/host/analytics/tracker-client.ts';
import { useLoginOpen } from '../shell/state/user-provider.tsx';

/** Records page views, sign-ins and sign-outs. */
export function AnalyticsRouteTracker() {
  const { pathname } = useLocation();
  const { isVisitor, userLoading } = useLoginOpen();
  // Undefined until the user is first known. The strict comparisons below then match neither case,
  // so opening the page while signed in isn't a sign-in.
  const wasVisitor = useRef<boolean>(undefined);

  useEffect(() => {
    if (!isUntrackedRoute(pathname)) void loadTracker();
  }, [pathname]);

  useEffect(() => {
    // Leaves `wasVisitor` unchanged, so a change on an untracked route is recorded on the next
    // tracked one.
    if (userLoading || isUntrackedRoute(pathname)) return;
    identifyUser(isVisitor);
    if (wasVisitor.current === false && isVisitor) trackEvent('user_logout', { login_method: 'device' });
    if (wasVisitor.current === true && !isVisitor) trackEvent('user_login', { login_method: 'sms' });
    wasVisitor.current = isVisitor;
  }, [isVisitor, pathname, userLoading]);

  // `isVisitor` isn't a dependency, so signing in doesn't count the page again.
  useEffect(() => {
    if (!userLoading) trackPageView(pathname);
  }, [pathname, userLoading]);

  return null;
}
