export { DictionarySettings } from './DictionarySettings'
