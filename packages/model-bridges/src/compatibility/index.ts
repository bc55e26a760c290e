export { adaptToMessagesUpstream } from './anthropic/systemMessages'
export { createToolUseIdRewrite } from './anthropic/toolUseIds'
export { chatRouteCompatibility } from './chat'
export {
  withOfferedEffort,
  withoutForeignCompaction,
  withoutPackedReasoning,
  withServerSideTools,
} from './codexHistory'
export { createMessagesHistoryRules } from './messagesRules'
export {
  createAnthropicEffortCompatibilityRule,
  createEncryptedContentRecoveryRule,
  createImageInputRecoveryRule,
  createRefusedFieldRules,
  createVllmResponsesCompatibilityRule,
  createXaiModelInputRecoveryRule,
  type RecoveryRule,
} from './recoveryRules'
export { profileOf, serviceRouteOf } from './resolveProfile'
export { adaptToResponsesUpstream, takesOnlyFunctions } from './responsesUpstream'
export { moveInstructions } from './vllm'
