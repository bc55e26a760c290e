export { SchedulesView } from './SchedulesView'
