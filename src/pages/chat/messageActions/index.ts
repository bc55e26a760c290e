export { HistoryActions } from './HistoryActions'
export { HistoryProvider } from './HistoryProvider'
