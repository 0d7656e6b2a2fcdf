import { countText } from '../../model/countText'
import type { TemplateSummary } from '../../services/videoEditorRecords'

/** What templates are sorted by; others may come from the cloud and are shown as they are. */
export const TEMPLATE_CATEGORIES = ['general', 'social', 'promo', 'testimonial', 'announcement', 'demo']

const CATEGORY_LABELS: Record<string, string> = {
  all: 'All',
  social: 'Social',
  promo: 'Promo',
  testimonial: 'Testimonials',
  announcement: 'Announcements',
  demo: 'Demos',
  general: 'General',
}

export const categoryLabel = (key: string): string =>
  (Object.hasOwn(CATEGORY_LABELS, key) && CATEGORY_LABELS[key]) || key

export function templateAspectLabel({ width, height }: Pick<TemplateSummary, 'width' | 'height'>): string {
  const ratio = width / height
  if (Math.abs(ratio - 1) < 0.05) return '1:1'
  if (ratio > 1.5) return '16:9'
  return ratio < 0.7 ? '9:16' : `${width}×${height}`
}

export const secondsLabel = (durationMs: number): string => `${Math.round(durationMs / 1000)}s`

export const slotsOf = ({ slots }: TemplateSummary, kind: 'media' | 'text') =>
  slots.filter(slot => slot.kind === kind)

/** What there is to fill, as a card tells it. */
export function slotSummary(template: TemplateSummary): string {
  const media = slotsOf(template, 'media').length
  const texts = slotsOf(template, 'text').length
  const parts = [media > 0 && countText(media, 'clip'), texts > 0 && `${texts} text`]
  return parts.filter(Boolean).join(' · ') || 'Ready to go'
}

/** The line over the slots of the chosen template. */
export function fillInfo(template: TemplateSummary): string {
  const texts = slotsOf(template, 'text').length
  return [
    secondsLabel(template.durationMs),
    templateAspectLabel(template),
    countText(slotsOf(template, 'media').length, 'clip'),
    texts > 0 && `${texts} text`,
  ]
    .filter(Boolean)
    .join(' · ')
}
