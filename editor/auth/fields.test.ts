/*
 * Checks when the sign-in fields speak up: an error appears on leaving a field, not while typing,
 * and Enter counts if it was also pressed there. The password table then sets the strength label
 * against the error, which follow different limits. The fields are mounted with Vuetify, and the
 * email test binds its text back as a view would.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { createVuetify } from 'vuetify'
import AuthField from './AuthField.vue'
import AuthPasswordFields from './AuthPasswordFields.vue'
import { emailRules } from './rules'

const global = { plugins: [createVuetify()] }

test('a message comes when the field is left and goes as soon as the text is right', async () => {
  const field = mount(AuthField, {
    global,
    props: {
      label: 'Email',
      modelValue: '',
      rules: emailRules,
      'onUpdate:modelValue': text => field.setProps({ modelValue: text }),
    },
  })
  const input = field.get('input')
  await input.trigger('focus')
  await input.trigger('blur')
  expect(field.text()).toContain('Enter your email')
  await input.setValue('mira@studio')
  expect(field.text()).toContain('Enter your email') // typing never brings a new one
  await input.trigger('blur')
  // 'mira@studio' has no dot after the @, which the second email rule asks for.
  expect(field.text()).toContain('That doesn’t look like an email address')
  // The spaces around the address do no harm, since the email rules trim the text first.
  await input.setValue(' mira@studio.example ')
  expect(field.text()).not.toContain('That doesn’t')
})

test('Enter counts in the field where it was pressed', async () => {
  const field = mount(AuthField, { global, props: { label: 'Email', modelValue: '' } })
  await field.get('input').trigger('keyup', { key: 'Enter' }) // pressed on the link that led here
  expect(field.emitted('enter')).toBeUndefined()
  await field.get('input').trigger('keydown', { key: 'Enter' })
  await field.get('input').trigger('keyup', { key: 'Enter' })
  expect(field.emitted('enter')).toHaveLength(1)
})

// 'Abcdefg1' meets four of the five requirements, enough for 'Strong' but not to be accepted. The
// space in 'Abcdefg 1' counts as its symbol. The last password has 3 × 11 + 1 = 34 characters, so
// it fails by length alone.
test.each([
  { password: '', strength: undefined, error: 'Choose a password' },
  {
    password: 'Abcdefg1',
    strength: 'Strong',
    error: 'Your password doesn’t meet all the requirements below.',
  },
  { password: 'abc', strength: 'Weak', error: 'Your password doesn’t meet all the requirements below.' },
  { password: 'Abcdefg 1', strength: 'Strong', error: undefined },
  { password: 'A1!'.repeat(11) + 'a', strength: 'Strong', error: 'Your password doesn’t meet' },
])('the password "$password"', async ({ password, strength, error }) => {
  const fields = mount(AuthPasswordFields, { global, props: { password, passwordConfirmation: 'other' } })
  // False even for the acceptable password, because 'other' matches none of them.
  expect(fields.vm.validate()).toBe(false)
  await fields.vm.$nextTick()
  expect(fields.find('.strength').exists() ? fields.get('.strength').text() : undefined).toBe(strength)
  expect(fields.text()).toContain('These don’t match')
  if (error) expect(fields.text()).toContain(error)
  else expect(fields.text()).not.toContain('requirements below')
})
