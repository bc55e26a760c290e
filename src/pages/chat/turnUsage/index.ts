export { TurnUsage } from './TurnUsage'
export { usageWithoutAnswer } from './usageWithoutAnswer'
