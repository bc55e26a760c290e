export { createAnthropicChatHandler, createHandlerThroughResponses, type ThroughResponsesOptions } from './handler'
