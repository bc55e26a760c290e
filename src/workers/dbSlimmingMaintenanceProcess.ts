import { runSlimmingProcessMain, type SlimmingProcessRequest } from '../main/localDb/slimming/processMain'

// The process that makes a database smaller. Whatever becomes of it, the host goes on.
const handle = runSlimmingProcessMain((message) => process.send?.(message))
process.on('message', (request) => handle(request as SlimmingProcessRequest))
process.on('disconnect', () => process.exit())
