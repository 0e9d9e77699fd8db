import { Hono } from 'hono';
import type { Answering, Arrival } from '../http/listener.ts';
import { jsonOf } from '../http/request-content.ts';
import { Faults } from './faults.ts';
import { RequestLog } from './request-log.ts';

/**
 * Controls with which tests observe all services and make them fail. Controls of a single service are next to its
 * routes.
 */
export class TestControls {
  private readonly requests = new RequestLog();
  private readonly faults = new Faults();

  watch(arrival: Arrival, answer: Answering): Response | Promise<Response> {
    if (arrival.incoming.url?.startsWith('/__dev/')) return answer(arrival);
    this.requests.add(arrival);
    return this.faults.answer(arrival, answer);
  }

  routes(): Hono {
    const routes = new Hono();
    // A foreign web page cannot send this header without a preflight, which nothing here allows.
    routes.use('/__dev/*', async (c, next) => {
      if (c.req.header('X-Velmor-Dev') === '1') return next();
      return c.json({ error: 'The header X-Velmor-Dev: 1 is missing.' }, 403);
    });
    routes.get('/__dev/requests', (c) => c.json(this.requests.all()));
    routes.delete('/__dev/requests', (c) => {
      this.requests.clear();
      return c.json({ ok: true });
    });
    routes.post('/__dev/fault', (c) => {
      this.faults.add(jsonOf(c));
      return c.json({ ok: true });
    });
    routes.delete('/__dev/fault', (c) => {
      this.faults.clear();
      return c.json({ ok: true });
    });
    return routes;
  }
}
