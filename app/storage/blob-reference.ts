/** An image of a draft: its bytes lie in the shell's draft database under `id`, and the page shows them from `url`. */
export interface BlobReference {
  id: string
  url: string
}
