/**
 * What a form control hands on to the headless kit's form control around it.
 * Nothing calls it here.
 */
export const FORM_CONTROL_PROP_NAMES = ["id", "name", "validationState", "required", "disabled", "readOnly"] as const
