export { adviceFor } from './model/turnFailures'
export { SessionTimeline } from './SessionTimeline'
