export {
  createActiveStripTransform,
  createStripController,
  DEFAULT_THREAD_ID_HEADERS,
  type StripController,
} from './activeStrip'
export {
  stripEmptyAssistantMessagesFromBody,
  stripEmptyTextFromBody,
  stripEmptyThinkingFromBody,
} from './anthropic/emptyBlocks'
export { dedupeDuplicateToolUseIdsFromBody, repairToolExchangeAdjacencyFromBody } from './anthropic/toolExchanges'
export {
  deepDeleteToolUseProviderSpecificFields,
  replaceToolResultImagesWithNotice,
  TOOL_RESULT_IMAGE_OMITTED_TEXT,
} from './anthropic/toolFields'
export { normalizeByteDanceSeedInput, sanitizeByteDanceSeedTools } from './byteDanceSeed'
export { ChainedTransform } from './chainedTransform'
export { chatCompatibilityCapabilities, chatRouteCompatibility, normalizeChatRequest } from './chat'
export { normalizeToolItemId, sanitizeDeepSeekV4CustomTools } from './deepSeekV4'
export { stripEncryptedContentFromBody } from './encryptedContent'
export { normalizeOpenCodeGoAdditionalTools } from './openCodeGo'
export {
  type CompatibilityProfile,
  REASONING_EFFORT_OMIT_SENTINEL,
  resolveProviderCompatibilityProfile,
} from './profiles'
export { configuredReasoningEfforts, mapReasoningEffort } from './reasoningEffort'
export {
  createAnthropicEffortCompatibilityRule,
  createEncryptedContentRecoveryRule,
  createVllmResponsesCompatibilityRule,
  createXaiModelInputRecoveryRule,
  type RecoveryContext,
  type RecoveryRule,
} from './recoveryRules'
export { deepDeleteImageGenerationItemsWithoutId, textFromResponsesContent } from './responsesContent'
export { normalizeVllmResponsesRequest } from './vllm'
export { isXaiAddress } from './xai/destination'
export { sanitizeXaiTools, xaiToolChoiceAfterSanitize } from './xai/tools'
export { hasCacheOnlySearchProhibition, normalizeXaiResponsesWebSearch } from './xai/webSearch'
