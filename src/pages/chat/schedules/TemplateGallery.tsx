/*
 * Shows the templates as cards, sorted under their categories, and hands the clicked one to
 * onSelect. Categories and cards keep the order of TEMPLATE_CATEGORIES and TEMPLATES, and the
 * texts are looked up by the id of each template.
 */
import { useId } from 'react'
import { useText } from '../../texts'
import styles from './schedules.module.css'
import { type ScheduleTemplate, TEMPLATE_CATEGORIES, TEMPLATES } from './templates'

export function TemplateGallery({ onSelect }: { readonly onSelect: (template: ScheduleTemplate) => void }) {
  const t = useText()
  // The base for the ids of the headings, which name their sections for screen readers. Each
  // category appends its own name, so the ids stay distinct.
  const id = useId()
  return (
    <section className={styles.gallery} aria-labelledby={id}>
      <h2 id={id}>{t('schedules.templates.title')}</h2>
      {TEMPLATE_CATEGORIES.map((category) => (
        <section key={category} aria-labelledby={`${id}-${category}`}>
          <h3 id={`${id}-${category}`} className={styles.category}>
            {t(`schedules.templates.category.${category}`)}
          </h3>
          <div className={styles.cards}>
            {TEMPLATES.filter((template) => template.category === category).map((template) => (
              <button key={template.id} type="button" className={styles.card} onClick={() => onSelect(template)}>
                <span>{t(`schedules.templates.items.${template.id}.name`)}</span>
                <span className={styles.note}>{t(`schedules.templates.items.${template.id}.description`)}</span>
              </button>
            ))}
          </div>
        </section>
      ))}
    </section>
  )
}
