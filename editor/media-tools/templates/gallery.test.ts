/*
 * Mounts the template gallery in the document and checks what a person meets there: cards, menus,
 * category chips and the filling of slots. The open helper supplies the props that a test leaves
 * out, and lookups go through the document because a dialog renders outside its component's own
 * element. Where a test reads the page after a click or a pointer event, it waits a tick first,
 * since Vue renders later.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createVuetify } from 'vuetify'
import type { TemplateSummary } from '../../services/videoEditorRecords'
import EditorTemplateGallery from './EditorTemplateGallery.vue'

/**
 * A published promo template with one media slot. What a test passes in more is spread last, so it
 * wins.
 */
const template = (slug: string, more: Partial<TemplateSummary> = {}): TemplateSummary => ({
  id: slug,
  slug,
  name: slug,
  category: 'promo',
  width: 1920,
  height: 1080,
  durationMs: 8000,
  status: 'published',
  slots: [{ key: 'view', kind: 'media', label: 'View' }],
  ...more,
})

async function open(props: object) {
  vi.stubGlobal('visualViewport', new EventTarget()) // missing in the test's page; dialogs watch it
  const given = { loading: false, busy: false, error: '', org: [], catalog: [], canPublishPlatform: false }
  const gallery = mount(EditorTemplateGallery, {
    attachTo: document.body,
    props: { modelValue: true, ...given, ...props },
    global: { plugins: [createVuetify()] },
  })
  // The gallery hangs in the shared document, so one left mounted would be found by the next
  // test's lookups.
  onTestFinished(() => gallery.unmount())
  await nextTick()
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)
  return { gallery, find, card: (slug: string) => find(`[data-testid="tcard-${slug}"]`) }
}

test('a card moves only under the pointer, and has a menu only for who may use it', async () => {
  const moving = template('moving', { previewUrl: 'https://cloud.test/moving.mp4', status: 'draft' })
  const { card, find, gallery } = await open({ org: [moving], catalog: [template('starter')] })
  const stage = card('moving')?.querySelector('button')
  // The s flag lets the dot cross line breaks between the two texts.
  expect(card('moving')?.textContent).toMatch(/Preview rendering….*Draft/s)
  expect(find('video')).toBeNull()
  stage?.dispatchEvent(new Event('pointerenter'))
  await nextTick()
  expect(find('video')?.getAttribute('src')).toBe('https://cloud.test/moving.mp4')
  stage?.dispatchEvent(new Event('pointerleave'))
  await nextTick()
  expect(find('video')).toBeNull()

  expect(card('moving')?.querySelector('[data-testid=tcard-menu]')).not.toBeNull()
  expect(card('starter')?.querySelector('[data-testid=tcard-menu]')).toBeNull()
  // Changes the props of the mounted gallery, so the menu has to appear on a card that is already
  // there.
  await gallery.setProps({ canPublishPlatform: true })
  expect(card('starter')?.querySelector('[data-testid=tcard-menu]')).not.toBeNull()
})

test('categories come from the templates, and a chosen template starts with empty slots each time', async () => {
  const { find, card, gallery } = await open({
    org: [template('own', { category: 'event' })],
    catalog: [template('starter')],
  })
  const chips = [...document.querySelectorAll('[data-testid^=tgal-cat-]')].map(chip =>
    chip.textContent?.trim(),
  )
  // The key event has no label of its own and is shown as it is, while promo reads Promo.
  // Categories without a template get no chip.
  expect(chips).toEqual(['All', 'event', 'Promo'])
  find('[data-testid=tgal-cat-event]')?.click()
  await nextTick()
  // The only event template is the organisation's own; the catalog holds just a promo one, so its
  // part is empty under this chip.
  expect(find('[data-testid=tgal]')?.textContent).toContain('Nothing in this category yet.')

  const choose = async () => {
    card('own')?.querySelector('button')?.click()
    await nextTick()
    return find('[data-testid=tgal-slot-view]')
  }
  expect((await choose())?.textContent).toContain('Choose')
  const media = { orgFileId: 'f', srcUrl: '', mimeType: 'image/png', label: 'Beach' }
  // Fills the slot through the component's own method, so the test needs no media picker.
  gallery.vm.setFill('view', media)
  await nextTick()
  expect(find('[data-testid=tgal-slot-view]')?.textContent).toContain('Beach')
  find('[data-testid=tgal-use]')?.click()
  // Each emitted event is kept as its list of arguments, hence the array around the one payload.
  expect(gallery.emitted('use')?.[0]).toMatchObject([{ fills: { view: media }, textFills: {} }])
  find('[data-testid=tgal-back]')?.click()
  await nextTick()
  expect((await choose())?.textContent).toContain('Choose')
})
