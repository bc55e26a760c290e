export { createResponsesAnthropicHandler } from './handler'
