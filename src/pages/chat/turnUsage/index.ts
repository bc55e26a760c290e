export { TurnUsage } from './TurnUsage'
