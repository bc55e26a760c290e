export { createSendLocks, type SendLocks } from './sendLocks'
export { registerSendRequests, type SendRequestDeps } from './sendRequests'
export { createSendTransaction, type SendTransaction, type SendTransactionDeps } from './sendTransaction'
