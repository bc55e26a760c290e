export { hasNativeAdapter } from './adapters'
export { createAnthropicNativeHandler, createResponsesNativeHandler } from './handler'
export { invocationModelRecord } from './modelRecord'
