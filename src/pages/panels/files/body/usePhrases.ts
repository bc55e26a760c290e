/*
 * Gives CodeMirror's search panel and its spoken messages their translated words, as a map that
 * createEditor hands to the phrases facet.
 */
import { useMemo } from 'react'
import { useText } from '../../../texts'

/** The words of the editor's own panels, by the English ones that it knows them by. */
export function usePhrases(): Readonly<Record<string, string>> {
  const t = useText()
  // The keys must match CodeMirror's own English phrases letter by letter, as a phrase without an
  // entry is shown in English. CodeMirror puts a number in place of the $ sign, so those
  // translations need one too.
  return useMemo(
    () => ({
      Find: t('ccAgent.workdirBrowse.editor.find'),
      Replace: t('ccAgent.workdirBrowse.editor.replaceField'),
      next: t('ccAgent.workdirBrowse.editor.next'),
      previous: t('ccAgent.workdirBrowse.editor.previous'),
      all: t('ccAgent.workdirBrowse.editor.all'),
      'match case': t('ccAgent.workdirBrowse.searchPanel.matchCase'),
      regexp: t('ccAgent.workdirBrowse.searchPanel.regex'),
      'by word': t('ccAgent.workdirBrowse.searchPanel.wholeWord'),
      replace: t('ccAgent.workdirBrowse.editor.replace'),
      'replace all': t('ccAgent.workdirBrowse.editor.replaceAll'),
      close: t('ccAgent.workdirBrowse.editor.close'),
      'current match': t('ccAgent.workdirBrowse.editor.currentMatch'),
      'on line': t('ccAgent.workdirBrowse.editor.onLine'),
      'replaced match on line $': t('ccAgent.workdirBrowse.editor.replacedOnLine'),
      'replaced $ matches': t('ccAgent.workdirBrowse.editor.replacedCount'),
    }),
    [t],
  )
}
