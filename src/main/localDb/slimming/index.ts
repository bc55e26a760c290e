export { letGoOfRemovedTasks } from './letGo'
export { serveSlimming } from './requests'
export { readSlimmingOutcome, runScheduledSlimming } from './scheduledRun'
