export { type HighlightedLine, highlight, Line } from '../../../chat/markdown'
