/*
 * Sets the lint rules: the recommended JavaScript and Vue sets, the strict TypeScript set and the
 * project's own `rooms` plugin. Later entries override earlier ones, so `prettier` follows the
 * sets whose formatting rules it switches off, and the project's choices come after it. The last
 * entry reports the literal '-i' in `shell`, `cloud` and `platform`, except in tests and
 * `shell/keepAwake.ts`.
 */
import js from '@eslint/js'
import prettier from 'eslint-config-prettier'
import vue from 'eslint-plugin-vue'
import ts from 'typescript-eslint'
import rooms from './bin/lintRooms.js'

export default ts.config(
  { ignores: ['dist', 'node_modules', 'coverage'] },
  js.configs.recommended,
  ts.configs.strict,
  vue.configs['flat/recommended'],
  prettier,
  { files: ['**/*.vue'], languageOptions: { parserOptions: { parser: ts.parser } } },
  {
    plugins: { rooms },
    rules: {
      'rooms/imports': 'error',
      'no-undef': 'off', // the compiler knows better
      'no-control-regex': 'off',
      '@typescript-eslint/no-dynamic-delete': 'off',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
      'vue/multi-word-component-names': 'off',
      'vue/require-default-prop': 'off',
    },
  },
  {
    files: ['{shell,cloud,platform}/**/*.ts'],
    ignores: ['**/*.test.ts', '**/testing/**', 'shell/keepAwake.ts'],
    rules: {
      'no-restricted-syntax': [
        'error',
        {
          selector: "Literal[value='-i']",
          message: 'Start FFmpeg through media/startFfmpeg.ts, which keeps it from opening other files.',
        },
      ],
    },
  },
)
