export {
  type AnthropicChatOptions,
  createAnthropicChatHandler,
  createHandlerThroughResponses,
  type ThroughResponsesOptions,
} from './handler'
