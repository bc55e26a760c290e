import type { FolderProgram } from '@marnu/maker-shared/interactions'
import type { Translate } from '../texts'
import { visibleText } from './visibleText'

/** What a folder brings along, in words. The command itself stands beside them. */
export function programName(t: Translate, { kind, name }: Pick<FolderProgram, 'kind' | 'name'>): string {
  if (kind === 'permission_rule' && name === 'allow') return t('chat.folderTrust.allow')
  if (kind === 'permission_rule' && name === 'additionalDirectories') return t('chat.folderTrust.directory')
  return t(`chat.folderTrust.${kind}`, { name: visibleText(name) })
}
