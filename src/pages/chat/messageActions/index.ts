export { forkAtMessage } from './forkAtMessage'
export { HistoryActions } from './HistoryActions'
export { HistoryProvider } from './HistoryProvider'
