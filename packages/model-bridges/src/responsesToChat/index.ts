export { answerWithChat, type ResponsesChatOptions } from './answer'
export type { ChatCapabilities } from './capabilities'
export { type AnswerResponses, asHandler, createResponsesChatHandler } from './handler'
