// @ts-nocheck: this runs in a browser, and the folder is checked with the types of Node.js.
// The tracker of the usage statistics. The pages load it only when a build is given its address.
(({ src, dataset }) => {
  const address = `${dataset.hostUrl || new URL(src).origin}/api/send`;
  let id;

  function basePayload() {
    const { hostname, pathname: url } = location;
    return { website: dataset.websiteId, hostname, url, title: document.title, language: navigator.language, id };
  }

  function send(type, built) {
    if (dataset.doNotTrack === 'true' && navigator.doNotTrack === '1') return;
    const hook = window[dataset.beforeSend ?? '__velmorUmamiBeforeSend'];
    const payload = hook ? hook(type, built) : built;
    if (payload) navigator.sendBeacon(address, JSON.stringify({ type, payload }));
  }

  window.umami = {
    identify(visitor, data) {
      id = visitor;
      send('identify', { ...basePayload(), data });
    },
    /** Takes the name of an event, or a function that makes a page view of the payload. */
    track(name, data) {
      send('event', typeof name === 'function' ? name(basePayload()) : { ...basePayload(), name, data });
    },
  };
})(document.currentScript);
