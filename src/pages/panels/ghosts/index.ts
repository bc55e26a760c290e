export { GhostFrame } from './GhostFrame'
export { GhostMainView } from './GhostMainView'
export { GhostPane } from './GhostPane'
export { GhostRequests } from './GhostRequests'
