import { defineAsyncComponent } from 'vue'

/** Loaded apart from what offers it: the picker brings the whole files browser with it. */
export const AppFilePickerDialog = defineAsyncComponent(() => import('./AppFilePickerDialog.vue'))
