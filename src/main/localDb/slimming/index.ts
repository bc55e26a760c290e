export { letGoOfRemovedTasks } from './letGo'
export { readSlimmingOutcome, runScheduledSlimming } from './scheduledRun'
export { serveSlimming } from './slimmingRequests'
