/** The model that answers the user's prompts. */
export interface SelectedModel {
  /** "plexa-cn" */
  provider: string;
  /** The provider's id, a slash and the model's own key. */
  model: string;
  displayName: string;
}
