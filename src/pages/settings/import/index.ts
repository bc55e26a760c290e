export { ImportSettings } from './ImportSettings'
export { SessionFileDialog } from './SessionFileDialog'
