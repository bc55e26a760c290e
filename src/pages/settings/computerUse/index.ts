export { ComputerUseSettings } from './ComputerUseSettings'
export { useDriverStatus } from './useDriverStatus'
