export default function Workbench() {
  return <p>workbench</p>;
}
