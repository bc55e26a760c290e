export { adviceFor } from './model/turnFailures'
export { StopAllTasks } from './rows/StopAllTasks'
export { SessionTimeline } from './SessionTimeline'
