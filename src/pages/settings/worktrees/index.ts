export { WorktreeSettings } from './WorktreeSettings'
