/*
 * Offers messaging by channel on top of the host link. The link takes one listener for each kind
 * of notice, so a single 'message' listener hands the data to all subscriptions of the channel.
 */
import type { PagePort } from '../page-contract.ts';
import type { HostLink } from './host-link.ts';

/** What the host's bridge gets to build its objects from. */
export function createPagePort(link: HostLink): PagePort {
  const subscriptions = new Set<{ channel: string; listener: (data: unknown) => void }>();
  link.on('message', ({ channel, data }) => {
    // A copy, so that subscriptions added by a listener do not receive the current message.
    for (const subscription of [...subscriptions]) {
      try {
        if (subscription.channel === channel) subscription.listener(data);
      } catch (error) {
        // A listener that throws is reported and does not keep the message from the others.
        reportError(error);
      }
    }
  });
  return {
    send: (channel, data) => link.tell('send', { channel, data }),
    request: (channel, data) => link.ask('request', { channel, data }),
    on(channel, listener) {
      // A new object each time: the same listener subscribed twice is called twice, and each
      // returned function ends its own subscription.
      const subscription = { channel, listener };
      subscriptions.add(subscription);
      return () => void subscriptions.delete(subscription);
    },
    // The file is lent until the host has answered. Anything but a File gives an empty path
    // without a call.
    getFilePath: async (file) => (file instanceof File ? link.lend(file, (loan) => link.ask('filePath', loan)) : ''),
  };
}
