/*
 * Draws a row of tabs and the panel of the chosen one, with the caller holding which `id` is
 * current.
 */
import { Tabs as Radix } from 'radix-ui'
import type { ReactNode } from 'react'
import styles from './Tabs.module.css'

interface Tab<Id extends string> {
  /**
   * Ties a trigger to its panel and serves as key for both, so it must be unique among the tabs.
   */
  readonly id: Id
  readonly label: ReactNode
  readonly content: ReactNode
}

export interface TabsProps<Id extends string> {
  readonly tabs: readonly Tab<Id>[]
  readonly value: Id
  readonly onValueChange: (id: Id) => void
  readonly label: string
}

/**
 * Radix renders the content of the current tab only, so state kept inside a panel is lost when the
 * user switches away.
 */
export function Tabs<Id extends string>({ tabs, value, onValueChange, label }: TabsProps<Id>) {
  return (
    <Radix.Root value={value} onValueChange={(id) => onValueChange(id as Id)} className={styles.root}>
      <Radix.List aria-label={label} className={styles.list}>
        {tabs.map((tab) => (
          <Radix.Trigger key={tab.id} value={tab.id} className={styles.tab}>
            {tab.label}
          </Radix.Trigger>
        ))}
      </Radix.List>
      {tabs.map((tab) => (
        <Radix.Content key={tab.id} value={tab.id} className={styles.content}>
          {tab.content}
        </Radix.Content>
      ))}
    </Radix.Root>
  )
}
