export { ModelSelector } from './ModelSelector'
export { type ModelChoice, type ModelRowGroup, resolveDraftModelCandidate } from './modelRows'
export {
  ModelControls,
  modelDefaults,
  PermissionControl,
  type SessionControlsProps,
  type SessionSettings,
} from './SessionControls'
export { useModelRows } from './useModelRows'
