export { adviceFor } from './model/failures'
export { SessionTimeline } from './SessionTimeline'
