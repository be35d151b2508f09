export default function OfficeDocumentPreview(_props: Record<string, unknown>) {
  return null;
}
