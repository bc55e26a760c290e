export { KeepPlan } from './KeepPlan'
