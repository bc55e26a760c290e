/*
 * Draws over the page what the link's state asks for: a context menu, a list, a picker field, a
 * dialog or a login. Each follows the same path: the user's answer goes to the page through
 * `link.send`, the matching state is set to null so that the box disappears, and `onDone` hands
 * the focus back. Places arrive in units of the page and are multiplied by the zoom before
 * anything is positioned.
 */
import type { TextKey } from '@marnu/maker-shared/texts'
import type { EditCommand, PageChoice, PageDialog, PageMenu } from '@marnu/maker-shared/webBrowserView'
import { type FormEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { openOutside } from '../../common/linkOpening'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { type MenuEntry, PlacedMenu } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import styles from './Browser.module.css'
import type { PageLink } from './PageLink'
import { SiteLoginForm } from './SiteLoginForm'

interface PageQuestionsProps {
  readonly link: PageLink
  readonly zoom: number
  /** The page gets the keys back. */
  readonly onDone: () => void
  /**
   * Without it the context menu offers no entries for links and images.
   */
  readonly onOpenTab: ((address: string) => void) | undefined
}

/** What a browser shows in windows of its own around a page: menus, lists, calendars and questions. */
export function PageQuestions({ link, zoom, onDone, onOpenTab }: PageQuestionsProps) {
  const t = useText()
  const { menu, choice, dialog, login } = useStore(link)
  // Takes a list of indexes from a list and a string from a picker. Null means that nothing was
  // chosen. The `id` tells the page which of its questions this answers.
  const answer = (value: string | readonly number[] | null) => {
    if (choice) link.send({ type: 'choose', id: choice.id, value })
    link.change({ choice: null })
    onDone()
  }
  // Scales the size as well as the position, so that the picker covers the field in the page: at a
  // zoom of 1.5, a field 200 wide gets 300.
  const place = ({ x, y, width, height }: PageChoice['place']) => {
    return { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom }
  }
  return (
    <>
      {menu && (
        <PlacedMenu
          key={`${menu.x} ${menu.y}`}
          place={{ x: menu.x * zoom, y: menu.y * zoom }}
          entries={entriesOf(menu, link, onOpenTab, t)}
          onClose={() => {
            link.change({ menu: null })
            onDone()
          }}
        />
      )}
      {choice?.kind === 'list' && (
        <PlacedMenu
          key={choice.id}
          place={place(choice.place)}
          entries={listEntries(choice, (index) => answer([index]))}
          onClose={() => {
            link.change({ choice: null })
            onDone()
          }}
        />
      )}
      {choice && choice.kind !== 'list' && (
        <Picker key={choice.id} choice={choice} place={place(choice.place)} onAnswer={answer} />
      )}
      {dialog && <PageDialogView link={link} onDone={onDone} />}
      {login && (
        <SiteLoginForm
          key={`${login.id} ${login.isWrong}`}
          login={login}
          onAnswer={(typed) => {
            link.send({ type: 'login', id: login.id, typed })
            // Cleared here at once, without waiting for news from the page.
            link.change({ login: null })
            onDone()
          }}
        />
      )}
    </>
  )
}

function listEntries(
  { choices, chosen }: Extract<PageChoice, { kind: 'list' }>,
  choose: (index: number) => void,
): readonly MenuEntry[] {
  // `index` counts the choices and not the menu's rows, so headings don't shift it. With A and B
  // in group "x" and C in none, the rows are x, A, B, C, and C still answers 2.
  return choices.flatMap(({ label, group, isDisabled }, index) => {
    const entry = { label, disabled: isDisabled, checked: index === chosen, onSelect: () => choose(index) }
    // A heading stands where the group differs from that of the choice before. For the first
    // choice there is none before, so a named group gets its heading there too. A group that
    // returns after another one is headed again.
    const isFirst = group !== '' && group !== choices[index - 1]?.group
    return isFirst ? [{ kind: 'heading' as const, label: group }, entry] : [entry]
  })
}

/**
 * Builds the menu in groups, for the link, the image and the editing, so that each can be absent
 * without leaving a stray separator.
 */
function entriesOf(menu: PageMenu, link: PageLink, openTab: PageQuestionsProps['onOpenTab'], t: Translate) {
  const { link: address, image, selection, isEditable } = menu
  // Addresses with other schemes, such as `mailto:`, and empty ones get no entries.
  const isWeb = (one: string) => /^https?:/.test(one)
  const edit = (command: EditCommand) => ({
    label: t(`rightSidebar.browser.menu.${command}`),
    // The page carries out the command on its own selection. Here it is only sent.
    onSelect: () => link.send({ type: 'edit', command }),
  })
  const paste = {
    label: t('rightSidebar.browser.menu.paste'),
    onSelect: () => {
      // Reads the clipboard on this side and sends it as plain text, with no HTML and no files.
      const send = (text: string) => link.send({ type: 'paste', content: { text, html: '', files: [] } })
      navigator.clipboard.readText().then(send, () => {}) // the user has refused it just now
    },
  }
  // An editable place gets the whole set. Elsewhere copying is offered if something is selected,
  // and selecting everything in either case.
  const groups: readonly (readonly MenuEntry[])[] = [
    isWeb(address) && openTab
      ? [
          { label: t('rightSidebar.browser.menu.openTab'), onSelect: () => openTab(address) },
          { label: t('rightSidebar.browser.menu.openOutside'), onSelect: () => void openOutside(address) },
          { label: t('rightSidebar.browser.menu.copyLink'), onSelect: () => void copyText(address) },
        ]
      : [],
    isWeb(image) && openTab
      ? [
          { label: t('rightSidebar.browser.menu.openImage'), onSelect: () => openTab(image) },
          { label: t('rightSidebar.browser.menu.copyImage'), onSelect: () => void copyText(image) },
        ]
      : [],
    isEditable
      ? [edit('undo'), edit('redo'), { kind: 'separator' }, edit('cut'), edit('copy'), paste, edit('selectAll')]
      : [...(selection ? [edit('copy')] : []), edit('selectAll')],
  ]
  // Empty groups go first, so that `index` counts the ones that remain. A separator precedes each
  // but the first: link and editing give one, editing alone gives none.
  return groups
    .filter((group) => group.length)
    .flatMap((group, index): readonly MenuEntry[] => (index ? [{ kind: 'separator' }, ...group] : group))
}

/**
 * Lists are excluded because they are shown as a menu. The `kind` left over is used directly as
 * the input's `type`.
 */
interface PickerProps {
  readonly choice: Exclude<PageChoice, { kind: 'list' }>
  readonly place: PageChoice['place']
  readonly onAnswer: (value: string | null) => void
}

/** The browser's own calendar, clock or colours, for the page's field below it. */
function Picker({ choice, place, onAnswer }: PickerProps) {
  const t = useText()
  const field = useRef<HTMLInputElement>(null)
  const { kind, value, min, max, step } = choice
  // Answering moves the focus away, and the blur that follows would answer a second time. After
  // Escape it would send the value that was just refused. A ref takes effect at once, where state
  // would wait for a render.
  const isDone = useRef(false)
  const answer = (given: string | null) => {
    if (isDone.current) return
    isDone.current = true
    onAnswer(given)
  }
  useEffect(() => {
    // Focus comes before the attempt to open, so that keys and blur work even if the picker stays
    // shut.
    field.current?.focus()
    try {
      field.current?.showPicker()
    } catch {
      // The click is too long ago: the field opens by hand.
    }
  }, [])
  const onKeyDown = (event: KeyboardEvent) => {
    // The field is uncontrolled, so its value is read from the element. An emptied field answers
    // `''`, which differs from the null of Escape.
    if (event.key === 'Enter') answer(field.current?.value ?? null)
    else if (event.key === 'Escape') answer(null)
  }
  return (
    <input
      ref={field}
      type={kind}
      className={styles.picker}
      style={{ left: place.x, top: place.y, minWidth: place.width, height: place.height }}
      aria-label={t('rightSidebar.browser.choose')}
      defaultValue={value}
      {...(kind !== 'color' && { min: min || undefined, max: max || undefined, step: step || undefined })}
      onKeyDown={onKeyDown}
      onBlur={() => answer(field.current?.value ?? null)}
    />
  )
}

/** What the app asks about a page, and not the page. */
const OWN_TEXTS: {
  /**
   * Kinds without an entry show the page's own message and the general labels.
   */
  readonly [Kind in PageDialog['kind']]?: Readonly<Record<'title' | 'text' | 'yes' | 'no', TextKey>>
} = {
  beforeunload: {
    title: 'rightSidebar.browser.leavePage',
    text: 'rightSidebar.browser.leaveText',
    yes: 'rightSidebar.browser.leaveIt',
    no: 'ui.cancel',
  },
  scripted: {
    title: 'rightSidebar.browser.heard',
    text: 'rightSidebar.browser.scripted',
    yes: 'rightSidebar.browser.reload',
    no: 'rightSidebar.browser.typeAnyway',
  },
}

/** A question of the page holds all of it up until it is answered. */
function PageDialogView({ link, onDone }: Pick<PageQuestionsProps, 'link' | 'onDone'>) {
  const t = useText()
  const dialog = useStore(link, (state) => state.dialog)
  // The default is taken on the first render. Later changes of the dialog leave the typed text
  // alone.
  const [text, setText] = useState(dialog?.defaultValue ?? '')
  // Stands after the hooks, which have to run in the same number on each render.
  if (!dialog) return null
  const { kind, message } = dialog
  // The text goes along only with an accepted prompt, even when it is empty; otherwise the spread
  // adds nothing. Escape accepts an alert, which has no button to refuse, and refuses the other
  // kinds.
  const answer = (isAccepted: boolean) => {
    link.send({ type: 'dialog', isAccepted, ...(kind === 'prompt' && isAccepted && { text }) })
    link.change({ dialog: null })
    onDone()
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    answer(true)
  }
  const own = OWN_TEXTS[kind]
  return (
    <form
      role="alertdialog"
      aria-label={t('rightSidebar.browser.says')}
      aria-describedby="page-dialog-text"
      className={styles.dialog}
      onSubmit={submit}
      onKeyDown={(event) => event.key === 'Escape' && answer(kind === 'alert')}
    >
      <strong>{t(own?.title ?? 'rightSidebar.browser.says')}</strong>
      <p id="page-dialog-text">{own ? t(own.text) : message}</p>
      {kind === 'prompt' && (
        <input
          className={styles.address}
          aria-label={message}
          value={text}
          // biome-ignore lint/a11y/noAutofocus: the page waits for this answer
          autoFocus
          onChange={(event) => setText(event.target.value)}
        />
      )}
      <div className={styles.answers}>
        {kind !== 'alert' && <Button onClick={() => answer(false)}>{t(own?.no ?? 'ui.cancel')}</Button>}
        <Button type="submit" variant="primary" autoFocus={kind !== 'prompt'}>
          {t(own?.yes ?? 'rightSidebar.browser.ok')}
        </Button>
      </div>
    </form>
  )
}
