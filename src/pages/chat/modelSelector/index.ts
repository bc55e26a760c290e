export { ModelSelector } from './ModelSelector'
export { modelDefaults } from './modelDefaults'
export { type ModelChoice, type ModelRowGroup, resolveDraftModelCandidate } from './modelRows'
export {
  ModelControls,
  PermissionControl,
  type SessionControlsProps,
  type SessionSettings,
} from './SessionControls'
export { useModelRows } from './useModelRows'
