export { ModelSelector } from './ModelSelector'
export { modelDefaults } from './modelDefaults'
export { ModelControls, PermissionControl, type SessionSettings } from './SessionControls'
export { useModelRows } from './useModelRows'
