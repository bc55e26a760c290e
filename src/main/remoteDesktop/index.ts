export { createDesktopHost, type DesktopHostOptions } from './host'
export { createDesktopViewer } from './viewer'
