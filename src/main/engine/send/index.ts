export { endDeviceWork, endGuestWork } from './guestTurns'
export { createSendLocks } from './sendLocks'
export { registerSendRequests } from './sendRequests'
export { createSendTransaction } from './sendTransaction'
