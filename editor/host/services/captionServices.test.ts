/*
 * Checks how caption services turn a failed cloud answer into a rejection, a null or a result with
 * a reason, with the API calls mocked.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { CloudRefusal } from '../../services/cloudRefusal'
import { VideoEditorApi } from '../../services/videoEditorApi'
import { createCaptionServices } from './captionServices'

afterEach(() => vi.restoreAllMocks())

test.each([
  { status: 400, error: 'That is too long.', becomes: new CloudRefusal('That is too long.') },
  { status: 503, error: 'Request failed (503)', becomes: null }, // that is nobody's reason
  { status: 501, error: 'The recogniser is missing.', becomes: { reason: 'The recogniser is missing.' } },
])('captions that the cloud refuses with $status: $error', async ({ becomes, ...answer }) => {
  vi.spyOn(VideoEditorApi, 'generateCaptions').mockResolvedValue({ data: null, ...answer })
  vi.spyOn(VideoEditorApi, 'translateCaptions').mockResolvedValue({ data: null, ...answer })
  const { generateCaptions, translateCaptions } = createCaptionServices(() => 'org')
  // A rejection is caught and turned into a value, so one variable holds either outcome.
  const generated = generateCaptions({}).catch((failure: unknown) => failure)
  // The match is partial: for 501 only the reason is compared, not the empty lists beside it.
  if (becomes === null) expect(await generated).toBeNull()
  else expect(await generated).toMatchObject(becomes)
  const translated = translateCaptions([], []).catch((failure: unknown) => failure)
  // Translating has no special case for 501, so there it rejects like a 400; only the 503 row
  // gives null.
  expect(await translated).toEqual(becomes && new CloudRefusal(answer.error))
})
