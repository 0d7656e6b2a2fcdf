import { Refusal } from './refusal'
import type { App } from './shapes'

/** What only the maker's cloud can do: each address and the sentence that says what is missing. */
const services: [what: string, addresses: string[]][] = [
  [
    'Cloud rendering needs Tovu Cloud. Export on this computer instead.',
    [
      'POST /video-editor/render-jobs',
      'POST /video-editor/render-jobs/overlay-slot',
      'POST /video-editor/render-jobs/:id/cancel',
      'POST /video-editor/render-jobs/:id/retry',
      'POST /video-editor/render-jobs/:id/acknowledge',
    ],
  ],
  [
    'Publishing to social accounts needs Tovu Cloud. Save the video to this computer and upload it there.',
    [
      'POST /video-editor/export/publish',
      'GET /content/destinations/:id/oauth/start',
      'DELETE /content/destinations/:id',
      'PUT /content/variants/:id/media/replace',
    ],
  ],
  ['Generating pictures and videos needs Tovu Cloud.', ['POST /video-editor/ai-generate']],
  [
    'Automatic captions need Tovu Cloud’s speech recognition.',
    ['POST /video-editor/captions', 'POST /video-editor/captions/translate'],
  ],
  [
    'AI voices need Tovu Cloud. You can record your own voice.',
    [
      'GET /video-editor/voices',
      'POST /video-editor/voices/sample',
      'POST /video-editor/voiceover/script',
      'POST /video-editor/voiceover/generate',
      'POST /video-editor/voiceover/restyle',
    ],
  ],
  ['Voice clean-up needs Tovu Cloud.', ['POST /video-editor/voice-cleanup']],
  ['Looks from a description need Tovu Cloud.', ['POST /video-editor/look-from-prompt']],
  ['Searching effects by meaning needs Tovu Cloud.', ['POST /video-editor/fx/embed']],
  ['AI Animate needs Tovu Cloud.', ['POST /ai/animate/turn']],
  [
    'Templates need Tovu Cloud.',
    [
      'POST /video-editor/templates',
      'POST /video-editor/templates/:id/use',
      'POST /video-editor/templates/:id/publish',
      'DELETE /video-editor/templates/:id',
    ],
  ],
]

/** Refuses what isn't here; lists of such things are answered, because they truly are empty. */
export function unavailableRoutes(app: App): void {
  for (const [sentence, addresses] of services) {
    for (const address of addresses) {
      const [method = '', url = ''] = address.split(' ')
      app.route({
        method,
        url,
        handler: () => {
          throw new Refusal(501, sentence, { code: 'not_available_locally' })
        },
      })
    }
  }
  app.get('/video-editor/render-jobs', () => ({ data: [] }))
  app.get('/video-editor/render-jobs/:id', () => {
    throw new Refusal(404, 'There is no such cloud render.')
  })
  app.get('/video-editor/destinations', () => ({ data: [] }))
  app.get('/content/destinations', () => ({ data: [] }))
  app.get('/video-editor/templates', () => ({ data: { org: [], catalog: [], canPublishPlatform: false } }))
}
