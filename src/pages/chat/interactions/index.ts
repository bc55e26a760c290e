export { PendingInteractions } from './PendingInteractions'
