export { adaptToMessagesUpstream } from './anthropic/systemMessages'
export { chatRouteCompatibility } from './chat'
export { createMessagesHistoryRules } from './messagesRules'
export {
  createAnthropicEffortCompatibilityRule,
  createEncryptedContentRecoveryRule,
  createImageInputRecoveryRule,
  createVllmResponsesCompatibilityRule,
  createXaiModelInputRecoveryRule,
  type RecoveryRule,
} from './recoveryRules'
export { adaptToResponsesUpstream, takesOnlyFunctions } from './responsesUpstream'
