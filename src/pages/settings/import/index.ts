export { ImportSettings } from './ImportSettings'
