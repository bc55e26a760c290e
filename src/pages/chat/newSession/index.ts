export { NewSessionView } from './NewSessionView'
