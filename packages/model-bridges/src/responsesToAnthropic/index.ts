export { createResponsesAnthropicHandler, joinAnthropicMessagesUrl, type ResponsesAnthropicOptions } from './handler'
