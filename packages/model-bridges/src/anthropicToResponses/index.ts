export { writeOwnerBoundaryPending } from './errors'
export { createMessagesHandler, createResponsesHandler } from './handler'
export type { SendResponses } from './upstream'
