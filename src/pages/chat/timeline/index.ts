export { StopAllTasks } from './rows/StopAllTasks'
export { SessionTimeline } from './SessionTimeline'
