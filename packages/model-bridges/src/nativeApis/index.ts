export { hasNativeAdapter } from './adapters'
export { createAnthropicNativeHandler, createResponsesNativeHandler, type NativeApiOptions } from './handler'
export { type AdapterRecord, type InvocationModelRecord, invocationModelRecord } from './modelRecord'
