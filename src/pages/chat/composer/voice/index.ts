export { MicrophoneButton, type MicrophoneHandle } from './MicrophoneButton'
export { openMicrophone } from './microphone'
