/** Whether this page is the tray's panel: a glance at the printers and the queue, mostly hidden. */
export const isPanel = () => location.hash === "#panel";
