export { TurnChanges } from './TurnChangesCard'
