export { createAnthropicNativeHandler, createResponsesNativeHandler } from './handler'
export { invocationModelRecord } from './modelRecord'
export { hasNativeAdapter } from './models'
