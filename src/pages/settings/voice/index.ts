export { VoiceSettings } from './VoiceSettings'
