export { NewSessionView } from './newSession'
export { SessionView } from './SessionView'
export { SchedulesView } from './schedules'
