export { NewSessionView } from './newSession'
export { SessionView } from './SessionView'
