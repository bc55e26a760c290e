export { createDesktopHost } from './host'
export { createDesktopViewer } from './viewer'
