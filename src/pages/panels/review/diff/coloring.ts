export { type HighlightedLine, highlight, Line } from '../../../markdown'
