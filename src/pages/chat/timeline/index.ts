export { SessionTimeline } from './SessionTimeline'
