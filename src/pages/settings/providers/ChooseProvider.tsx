/*
 * Offers everything that can be connected as groups of cards and reports the card that was picked.
 * Local logins, presets, running servers and the already connected providers are each looked up by
 * a hook or handed in, then turned into one common card shape that Choices and Choice draw. Logins
 * and servers found on this computer go to the first group, and those not found go further down,
 * so a card changes its group once the search finds it. Picking a card hands its id to onChoose,
 * except for importing and joining, which have callbacks of their own. When the user comes back,
 * lastChoice marks the card that should get the focus.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { type ReactNode, useId, useState } from 'react'
import { LOCAL_LOGINS, useLocalLogins } from '../../common/localLogins'
import { addressesOf } from '../../common/ProviderLogo'
import { account } from '../../stores/account'
import { currentLocale, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useStore } from '../../ui/useStore'
import { ANY_ADDRESS, serviceChoices } from './choices'
import { type MarkKind, ProviderMark } from './ProviderMark'
import styles from './providers.module.css'
import { SubpageHeader } from './SubpageHeader'
import { usePresets } from './usePresets'
import { useEscapeToParent } from './useProviderPlace'
import { useRunningServers } from './useRunningServers'

/** The others are a click away. */
const firstServices = 6

interface ChooseProviderProps {
  readonly providers: readonly ProviderView[]
  /** Absent while there is no list to go back to. */
  readonly onBack: (() => void) | undefined
  /** Gets the focus back. */
  readonly lastChoice: string | undefined
  /**
   * Gets the id of a login's provider, a preset or a server, or ANY_ADDRESS for a free address.
   */
  readonly onChoose: (choice: string) => void
  readonly onImport: () => void
  /** Uses a provider of somebody else. */
  readonly onJoin: () => void
}

/** What can be connected, the likeliest first: what is there on this computer, then who sells keys, then any address. */
export function ChooseProvider({ providers, onBack, lastChoice, onChoose, onImport, onJoin }: ChooseProviderProps) {
  const t = useText()
  const presets = usePresets()
  const hasAccounts = useStore(account, ({ isOffered }) => isOffered)
  const { rows: logins } = useLocalLogins()
  const running = useRunningServers(presets)
  // Presets may not be there yet; an empty list lets the other cards show meanwhile.
  const { services, localServers, logins: serviceLogins } = serviceChoices(presets ?? [], providers, currentLocale())
  const [isExpanded, setExpanded] = useState(false)
  // The list also opens by itself when the last choice lies beyond the first services, as its card
  // couldn't take the focus otherwise. With 6 shown, index 6 opens it and index 5 doesn't; a
  // choice that is no service gives -1 and leaves it closed.
  const areAllShown = isExpanded || services.findIndex(({ id }) => id === lastChoice) >= firstServices
  // Presets come first and the user's providers second. An id that neither knows, as can happen
  // while presets load, gives undefined, and the card is drawn without addresses.
  const addressesAt = (id: string) => {
    const service = presets?.find((one) => one.id === id) ?? providers.find((one) => one.id === id)
    return service && addressesOf(service)
  }
  // The part that cards for logins, servers, services and the free address share. The import and
  // join cards don't use it, so they are never marked as the last choice.
  const choiceOf = (id: string) => ({
    id,
    addresses: addressesAt(id),
    wasChosen: id === lastChoice,
    onSelect: () => onChoose(id),
  })

  // A login whose provider is already connected gets no card, hence flatMap with an empty list for
  // it.
  const loginChoices = LOCAL_LOGINS.flatMap(({ providerId, cli, name, program }): ChoiceProps[] => {
    if (providers.some(({ id, connected }) => id === providerId && connected)) return []
    // While the logins are still being looked up this is undefined, and the card reads as one to
    // sign in to. It moves to the group of found things once a row for the same cli says that it
    // is logged in.
    const isFound = logins?.some((row) => row.cli === cli && row.loggedIn)
    const text = t(`settings.providers.choose.${isFound ? 'found' : 'signIn'}`, { program })
    return [{ ...choiceOf(providerId), name, text, isFound }]
  })
  // For services that log in through the browser. Nothing is looked up for them on this computer,
  // so isFound stays unset.
  const toLoginChoice = ({ id, name }: { readonly id: string; readonly name: string }): ChoiceProps => ({
    ...choiceOf(id),
    name,
    text: t('settings.providers.choose.browser'),
  })
  // The preset's id is also what the running servers are known by, so a server that answers is
  // matched to its card through it.
  const serverChoices = localServers.map(({ id, name }): ChoiceProps => {
    const isFound = running.has(id)
    const text = t(isFound ? 'settings.providers.choose.running' : 'settings.providers.choose.onThisComputer')
    return { ...choiceOf(id), name, kind: 'local', text, isFound }
  })
  // isFound may be absent or undefined, and both count as not found. Since isMissing is the exact
  // opposite, a login or server lands in one group and not in two.
  const isFound = (choice: ChoiceProps) => choice.isFound === true
  const isMissing = (choice: ChoiceProps) => !isFound(choice)
  const anyAddress: ChoiceProps = {
    name: t('settings.providers.choose.address'),
    text: t('settings.providers.choose.addressText'),
    kind: 'address',
    ...choiceOf(ANY_ADDRESS),
  }
  const importChoice: ChoiceProps = {
    id: 'import',
    name: t('settings.providers.import.open'),
    text: t('settings.providers.import.cardText'),
    kind: 'address',
    onSelect: onImport,
  }
  const joinChoice: ChoiceProps = {
    id: 'join',
    name: t('providerShare.received.enterLink'),
    text: t('providerShare.received.cardText'),
    kind: 'address',
    onSelect: onJoin,
  }
  // Below the subpage header the groups are one level deeper; on the first visit there is no such
  // header and they start at h2.
  const heading = onBack ? 'h3' : 'h2'
  return (
    <>
      {onBack ? <Header onBack={onBack} /> : <p className={styles.intro}>{t('settings.providers.choose.first')}</p>}
      <Choices
        heading={heading}
        title={t('settings.providers.choose.here')}
        choices={[...loginChoices, ...serverChoices].filter(isFound)}
      />
      <Choices
        heading={heading}
        title={t('settings.providers.choose.subscriptions')}
        choices={[...loginChoices.filter(isMissing), ...serviceLogins.map(toLoginChoice)]}
      />
      <Choices
        heading={heading}
        title={t('settings.providers.choose.services')}
        choices={services
          .slice(0, areAllShown ? undefined : firstServices)
          .map(({ id, name }) => ({ ...choiceOf(id), name }))}
        action={
          !areAllShown &&
          services.length > firstServices && (
            <Button size="small" variant="quiet" onClick={() => setExpanded(true)}>
              {t('settings.providers.choose.all', { count: services.length })}
            </Button>
          )
        }
      />
      <Choices
        heading={heading}
        title={t('settings.providers.choose.own')}
        choices={[anyAddress, importChoice, ...(hasAccounts ? [joinChoice] : []), ...serverChoices.filter(isMissing)]}
      />
    </>
  )
}

/**
 * A component of its own because a hook can't be called conditionally: Escape is bound only while
 * there is a parent to go back to.
 */
function Header({ onBack }: { readonly onBack: () => void }) {
  const t = useText()
  useEscapeToParent(onBack)
  return <SubpageHeader title={t('settings.providers.add')} backLabel={t('settings.providers.all')} onBack={onBack} />
}

interface ChoicesProps {
  readonly title: string
  readonly heading: 'h2' | 'h3'
  readonly choices: readonly ChoiceProps[]
  /**
   * Stands beside the title, such as the button that shows all services.
   */
  readonly action?: ReactNode
}

function Choices({ title, heading: Heading, choices, action }: ChoicesProps) {
  const id = useId()
  // A group without cards disappears together with its title and action.
  if (!choices.length) return null
  return (
    <section aria-labelledby={id}>
      <header className={styles.choicesHeader}>
        <Heading id={id} className={styles.groupTitle}>
          {title}
        </Heading>
        {action}
      </header>
      <div className={styles.choices}>
        {choices.map((choice) => (
          <Choice key={choice.id} {...choice} />
        ))}
      </div>
    </section>
  )
}

/**
 * What a card needs, wherever it comes from. The id is also its key within the group, so it has to
 * be unique there.
 */
interface ChoiceProps {
  readonly id: string
  readonly name: string
  readonly text?: string
  readonly kind?: MarkKind
  readonly addresses?: readonly (string | undefined)[] | undefined
  /** It is there already and needs no more than a click. */
  readonly isFound?: boolean
  /** The user comes back from it. */
  readonly wasChosen?: boolean
  readonly onSelect: () => void
}

/** The cards arrive one by one, so the one that the user comes back to takes the focus when it is there. */
function takeFocus(card: HTMLButtonElement | null) {
  // React calls this with null when the card goes away. A button or input that has the focus keeps
  // it, so a card that arrives late doesn't pull the user away from a control already in use.
  if (card && !document.activeElement?.matches('button, input')) card.focus()
}

/**
 * The ref is a function of the module and not one made on each render; React would call a new
 * function after every render and could move the focus again.
 */
function Choice({ name, text, kind, addresses, isFound = false, wasChosen = false, onSelect }: ChoiceProps) {
  return (
    <button ref={wasChosen ? takeFocus : undefined} type="button" onClick={onSelect} className={styles.choice}>
      <ProviderMark name={name} kind={kind} addresses={addresses} />
      <span className={styles.words}>
        <span className={styles.name}>{name}</span>
        {text && <span className={isFound ? styles.good : styles.note}>{text}</span>}
      </span>
    </button>
  )
}
