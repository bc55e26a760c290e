export { MicrophoneButton, type MicrophoneHandle } from './MicrophoneButton'
