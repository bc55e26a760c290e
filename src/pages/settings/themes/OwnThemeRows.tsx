/*
 * Reads the user's themes from the host, offers them per type beside the built-in one, and lists
 * the files that could not be used. The list is read when the rows appear, whenever the window
 * gets the focus, and after an import. The result lives in OwnThemeRows and is passed down to both
 * choices, while the chosen theme comes from the ownThemes store. An import reads the list again
 * and then chooses what it brought.
 */
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import type { LocalThemeList } from '@marnu/maker-shared/channels'
import { localThemeId } from '@marnu/maker-shared/themeColors'
import { useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import type { ThemeType } from '../../common/theme/colorRegistry'
import { ownThemes, readLocalThemes, toPageTheme } from '../../common/theme/ownThemes'
import { chooseThemes } from '../../common/theme/themePreference'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { Select } from '../../ui/Select'
import { SettingRow } from '../../ui/SettingRow'
import { useStore } from '../../ui/useStore'

type FoundThemes = Extract<LocalThemeList, { success: true }>

/** The user's own themes beside the built-in ones, and the ways to get some. */
export function OwnThemeRows() {
  const t = useText()
  const [found, setFound] = useState<FoundThemes>()
  const [problem, setProblem] = useState<string>()
  const [isImporting, setImporting] = useState(false)

  // Returns the list besides storing it, because a caller that is already running would not see
  // the new state. A failed read keeps the list found before and only adds the problem.
  async function read(): Promise<FoundThemes | undefined> {
    try {
      const list = await readLocalThemes()
      // An unsuccessful answer is thrown so that it ends in the same catch as a call that fails.
      if (!list.success) throw new Error(list.error)
      setFound(list)
      setProblem(undefined)
      return list
    } catch (failure) {
      setProblem(describeFailure(failure))
      return undefined
    }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever edits a theme comes back from another window.
  useEffect(() => {
    // One signal takes the focus listener away when the rows go.
    const listeners = new AbortController()
    void read()
    window.addEventListener('focus', () => void read(), { signal: listeners.signal })
    return () => listeners.abort()
  }, [])

  const importTheme = async () => {
    setImporting(true)
    await tellFailure(async () => {
      const imported = await hostBridge.localThemes.import()
      // Without an import nothing is read: list stays undefined, the ids are empty, and nothing
      // below is chosen or told.
      const list = imported && (await read())
      // The host names what it wrote by its own ids; localThemeId turns them into the form the
      // list uses.
      const ids = imported?.written.map(({ id }) => localThemeId(id)) ?? []
      // A written theme that the list does not hold is passed over, so only themes that could be
      // read are chosen.
      const themes = list?.themes.filter(({ id }) => ids.includes(id)) ?? []
      if (themes[0]) {
        // There is one entry per type, and a later theme replaces an earlier one of its type:
        // light A, light B and dark C choose B and C. A type that was not imported has no entry.
        chooseThemes(Object.fromEntries(themes.map((theme) => [theme.type, toPageTheme(theme)])))
        notices.info(t('settings.themes.imported', { name: visibleText(themes[0].name) }))
      }
    })
    setImporting(false)
  }
  const openFolder = async () => {
    // A call that throws is given the shape of an unsuccessful answer, so the one check below
    // covers both.
    const answer = await hostBridge.localThemes.openDir().catch((failure) => ({ success: false, error: failure }))
    if (!answer.success) notices.error(describeFailure(answer))
  }
  return (
    <>
      <ThemeChoice type="light" found={found} />
      <ThemeChoice type="dark" found={found} />
      <SettingRow label={t('settings.themes.own')} hint={t('settings.themes.ownHint')} error={problem}>
        {() => (
          <>
            <Button onClick={() => void openFolder()}>{t('settings.themes.openFolder')}</Button>
            <Button busy={isImporting} onClick={() => void importTheme()}>
              {t('settings.themes.import')}
            </Button>
          </>
        )}
      </SettingRow>
      {found?.diagnostics.map(({ file, error }) => (
        <SettingRow
          key={file}
          label={t('settings.themes.faulty', { file: visibleText(file) })}
          error={visibleText(error)}
        >
          {() => null}
        </SettingRow>
      ))}
    </>
  )
}

/**
 * Serves as the option's value in the select and as what chooseThemes gets for a type without a
 * theme of the user's.
 */
const BUILT_IN = 'built-in'

/**
 * One select for one type. It stays away until at least one theme of that type has been found.
 */
function ThemeChoice({ type, found }: { readonly type: ThemeType; readonly found: FoundThemes | undefined }) {
  const t = useText()
  const chosen = useStore(ownThemes)[type]
  const themes = found?.themes.filter((theme) => theme.type === type) ?? []
  if (!themes.length) return null
  const choose = (id: string) => {
    // The built-in option matches no theme here, and that is how it reaches the fallback below.
    const theme = themes.find((one) => one.id === id)
    // Only this type's key is passed on, so the call says nothing about the other type.
    chooseThemes({ [type]: theme ? toPageTheme(theme) : BUILT_IN })
  }
  return (
    <SettingRow label={t(`settings.themes.${type}`)}>
      {(label) => (
        <Select
          aria-labelledby={label}
          value={chosen?.id ?? BUILT_IN}
          onValueChange={choose}
          options={[
            { value: BUILT_IN, label: BRAND_NAME },
            ...themes.map(({ id, name }) => ({ value: id, label: visibleText(name) })),
          ]}
        />
      )}
    </SettingRow>
  )
}
