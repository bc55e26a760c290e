export { Composer, sendInput } from './Composer'
export { ComposerBox, type ComposerBoxHandle } from './ComposerBox'
export { QuoteSelection } from './QuoteSelection'
