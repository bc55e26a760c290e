export { returnToSavepoint } from './returnToSavepoint'
export { TurnChanges } from './TurnChangesCard'
