import { createHook } from '@marnu/maker-shared/hook'
import { LocalPreference } from '../stores/LocalPreference'

export const FILE_OPENINGS = ['app', 'system'] as const
export type FileOpening = (typeof FILE_OPENINGS)[number]

/** Where a file opens that a conversation names: here, or in the program that the system has for it. */
export const fileOpening = new LocalPreference<FileOpening>('marnu.files.opening', (stored) =>
  stored === 'system' ? 'system' : 'app',
)

const DOCUMENT =
  /\.(?:txt|log|mdx?|csv|tsv|json[c5l]?|ya?ml|toml|ini|xml|html?|css|s[ac]ss|less|sql|graphql|proto|diff|patch|tsx?|jsx|vue|svelte|go|rs|java|kts?|swift|c|cc|cpp|cxx|h|hh|hpp|cs|dart|scala|pdf|docx|xlsx|pptx|od[tsp]|rtf|epub|png|jpe?g|gif|webp|avif|bmp|svg|mp[34]|m4a|wav|webm|mov)$/i

/** What some system would start instead of showing it stays here: an agent can name anything. */
export const isOnlyShown = (path: string): boolean => DOCUMENT.test(path)

/** The panel that shows files beside the chat. It answers false for what it doesn't have. */
export const filePanel = createHook(async (_path: string, _line?: number): Promise<boolean> => false)

/** Opens that panel for a file. It answers false for what the panel would not have. */
export const newFilePanel = createHook(async (_path: string, _line?: number): Promise<boolean> => false)
