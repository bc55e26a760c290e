/*
 * Lists the prices of a model figure by figure, with the reference price struck through where it
 * differs from the user's own. Figures without a price are left out.
 */
import type { ModelPrice, ModelPriceView } from '@marnu/maker-shared/channels'
import { Fragment } from 'react'
import { formatAmount } from '../../common/money'
import { useText } from '../../texts'
import styles from './ModelPrices.module.css'

/**
 * Sets the order of the lines. Each name is a field of the price and also the end of a text key,
 * so a new one needs both.
 */
const FIGURES = ['input', 'output', 'cacheRead', 'cacheCreate'] as const

/** What a million tokens cost the user; beside it the price of the list, where that is another one. */
export function ModelPrices({ view: { own, reference } }: { readonly view: ModelPriceView }) {
  const t = useText()
  const textOf = (price: ModelPrice | null, figure: (typeof FIGURES)[number]) =>
    price?.[figure] === undefined ? '' : formatAmount({ amount: price[figure], currency: price.currency })
  return (
    <>
      <div className={styles.unit}>{t('accountUsage.priceUnit')}</div>
      <dl className={styles.prices}>
        {FIGURES.map((figure) => {
          const text = textOf(own ?? reference, figure)
          // Compares the formatted texts, so amounts that look the same after rounding aren't
          // shown twice. Without a price of the user's own nothing is struck through.
          const listed = own && textOf(reference, figure)
          return (
            text && (
              <Fragment key={figure}>
                <dt>{t(`spending.price.${figure}`)}</dt>
                <dd>
                  {listed && listed !== text && <del>{listed}</del>} {text}
                </dd>
              </Fragment>
            )
          )
        })}
      </dl>
    </>
  )
}
